import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { machineEnvironment } from "../../tests/helpers/programs.ts";
import { StartEntry } from "./start-entry.ts";

test("programs start without their user only while one of ours needs it", async () => {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  vi.stubEnv("PATH", machineEnvironment(home).PATH);
  vi.stubEnv("XDG_CONFIG_HOME", home);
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
