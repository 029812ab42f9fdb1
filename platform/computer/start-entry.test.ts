import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { machineEnvironment } from "../../tests/helpers/programs.ts";
import { StartEntry } from "./start-entry.ts";

/** The home of a machine's user whose programs are all in "bin". */
function newHome(): string {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  vi.stubEnv("PATH", machineEnvironment(home).PATH);
  vi.stubEnv("XDG_CONFIG_HOME", home);
  return home;
}

test("a program starts by the next Node.js once an update has removed its own, and not without its files", async () => {
  const home = newHome();
  const [old, next, script] = ["node-1", "bin/node", "it's a script"].map((name) => {
    const file = join(home, name);
    writeFileSync(file, `#!/bin/sh\necho "${name}" "$@" $TOKEN\n`, { mode: 0o755 });
    return file;
  }) as [string, string, string];
  const entry = new StartEntry(join(home, "a"), "a");
  const program = { command: [old, script, "--x"] as const, variables: { TOKEN: "secret" } };
  expect(await entry.add(program)).toBe("cron");
  // Cron knows no folders but these.
  const start = () =>
    execFileSync("/bin/sh", [join(home, "a/start.sh")], {
      env: { PATH: "/usr/bin:/bin" },
      encoding: "utf8",
    });
  expect(start()).toBe(`node-1 ${script} --x secret\n`);
  rmSync(old);
  expect(start()).toBe(`bin/node ${script} --x secret\n`);

  entry.renew({ ...program, command: [next, script, "--y"] });
  expect(start()).toBe(`bin/node ${script} --y secret\n`);
  rmSync(script);
  expect(start()).toBe("");
  await entry.remove();
  entry.renew(program);
  expect(existsSync(join(home, "a/start.sh"))).toBe(false);
});

test("programs start without their user only while one of ours needs it", async () => {
  const home = newHome();
  const lingers = join(home, "lingers");
  const loginctl = `#!/bin/sh
case $1 in
  show-user) [ -e "${lingers}" ] && echo Linger=yes || echo Linger=no ;;
  enable-linger) touch "${lingers}" ;;
  disable-linger) rm "${lingers}" ;;
esac
`;
  writeFileSync(join(home, "bin/systemctl"), "#!/bin/sh\n", { mode: 0o755 });
  writeFileSync(join(home, "bin/loginctl"), loginctl, { mode: 0o755 });
  const [first, second] = ["a", "b"].map((name) => new StartEntry(join(home, name), name));
  const program = { command: ["/bin/true", "/bin/true"] as const };

  expect(await first?.add(program)).toBe("service");
  await second?.add(program);
  // What runs beside the program, as by `tmux`, is the user's.
  const unit = readFileSync(join(home, "systemd/user/tovane-a.service"), "utf8");
  expect(unit).toContain("KillMode=process");
  await first?.remove();
  expect(existsSync(lingers)).toBe(true);
  await second?.remove();
  expect(existsSync(lingers)).toBe(false);

  // The user has wanted it before.
  writeFileSync(lingers, "");
  await first?.add(program);
  await first?.remove();
  expect(existsSync(lingers)).toBe(true);
});
