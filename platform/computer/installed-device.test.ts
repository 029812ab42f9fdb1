import { execFile } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { readJsonLines } from "#shared/device/json-lines.ts";
import { computerScript, machineEnvironment } from "../../tests/programs.ts";

const patiently = { timeout: 20_000 };

/** A machine with cron, whose user has a folder for devices. */
async function newMachine() {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }));
  const env = machineEnvironment(home);
  const script = await computerScript();
  const folder = join(home, "it's mine");
  const run = (task: string, version = "1") => {
    const switches = ["--device", "--home", folder, "--app-version", version, "--installed", task];
    return new Promise<string>((resolve) => {
      execFile(process.execPath, [script, ...switches], { env }, (error, _, stderr) =>
        resolve(error ? stderr : "done"),
      );
    });
  };
  /** The process that serves the device; null when none does. */
  const server = () =>
    new Promise<number | null>((resolve) => {
      const socket = connect(join(folder, "daemon/daemon.sock"));
      socket.on("error", () => resolve(null));
      socket.on("close", () => resolve(null));
      readJsonLines<{ id?: string; result?: { stdout: string } }>(socket, ({ id, result }) => {
        if (id !== "1") return;
        resolve(Number(result?.stdout));
        socket.destroy();
      });
      const params = { cmd: "echo $PPID" };
      socket.write(`${JSON.stringify({ type: "rpc", id: "1", method: "process.exec", params })}\n`);
    });
  const cronLines = () => readFileSync(join(home, "crontab"), "utf8");
  return { home, folder, run, server, cronLines };
}

test("an installed device answers without a desktop program, until it is uninstalled", async () => {
  const { folder, run, server, cronLines } = await newMachine();
  expect(await run("install")).toBe("done");
  const first = await server();
  expect(first).toBeGreaterThan(0);
  expect(cronLines()).toMatch(/^@reboot .*start\.sh.*\n$/);

  // Nothing has changed.
  expect(await run("repair")).toBe("done");
  expect(await server()).toBe(first);
  // The program was updated, and no shell runs in the old one.
  expect(await run("repair", "2")).toBe("done");
  await expect.poll(server, patiently).not.toBe(first);
  await expect.poll(server, patiently).toBeGreaterThan(0);
  expect(cronLines().match(/@reboot/g)).toHaveLength(1);

  expect(await run("uninstall")).toBe("done");
  await expect.poll(server, patiently).toBe(null);
  expect(cronLines()).not.toContain("@reboot");
  expect(existsSync(join(folder, "daemon/start.sh"))).toBe(false);
}, 60_000);

test("where nothing starts programs with the machine, none is installed", async () => {
  const { home, run, server } = await newMachine();
  writeFileSync(join(home, "bin/crontab"), "#!/bin/sh\nexit 1\n");
  expect(await run("install")).toMatch(/there is no systemd, and no cron/);
  expect(await server()).toBe(null);
}, 20_000);
