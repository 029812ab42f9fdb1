import { execFile } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { readJsonLines } from "#shared/device/json-lines.ts";
import { computerScript, machineEnvironment } from "../../tests/helpers/programs.ts";

const patiently = { timeout: 20_000 };

/** A machine with cron, whose user has a folder for devices. */
async function newMachine() {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 10 }));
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
  /** What the device answers; null when nobody serves it. */
  const ask = (method: string, params: object) =>
    new Promise<{ stdout?: string } | null>((resolve) => {
      const socket = connect(join(folder, "daemon/daemon.sock"));
      socket.on("error", () => {});
      socket.on("close", () => resolve(null));
      readJsonLines<{ id?: string; result?: object }>(socket, ({ id, result }) => {
        if (id !== "1") return;
        resolve(result ?? null);
        socket.destroy();
      });
      socket.write(`${JSON.stringify({ type: "rpc", id: "1", method, params })}\n`);
    });
  const exec = async (cmd: string) => (await ask("process.exec", { cmd }))?.stdout?.trim() ?? null;
  /** The process that serves the device. */
  const server = () => exec("echo $PPID");
  const cronLines = () => readFileSync(join(home, "crontab"), "utf8");
  return { home, folder, run, ask, exec, server, cronLines };
}

test("an installed device answers without a desktop program, until it is uninstalled", async () => {
  const { folder, run, ask, exec, server, cronLines } = await newMachine();
  expect(await run("install")).toBe("done");
  const first = await server();
  expect(first).toMatch(/^\d+$/);
  expect(cronLines()).toMatch(/^@reboot .*start\.sh.*\n$/);

  // A desktop program tells of the session that it belongs to.
  await ask("computer.joinSession", { variables: { DISPLAY: ":7" } });
  expect(await exec("echo $DISPLAY")).toBe(":7");

  // Nothing has changed.
  expect(await run("repair")).toBe("done");
  expect(await server()).toBe(first);
  // The program was updated, and no shell runs in the old one.
  expect(await run("repair", "2")).toBe("done");
  const isNext = async () => ![first, null].includes(await server());
  await expect.poll(isNext, patiently).toBe(true);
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
