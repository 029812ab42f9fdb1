import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { runProcess } from "#shared/device/run-process.ts";
import { COMPUTER_TOKEN_VARIABLE } from "#shared/types/computer-line.ts";

/** Set where the system starts the program again after it has failed. */
const KEPT_VARIABLE = "TOVANE_KEPT_RUNNING";

export const isKeptRunning = process.env[KEPT_VARIABLE] === "1";

/** By which way the program of a linked machine starts with it: one that the system keeps running, or a line for cron. */
export type StartWay = "service" | "cron" | null;

/** What the programs that the user starts have, and those of the system lack. */
const passedOn = ["PATH", "HOME", "LANG", "SHELL", "USER"];

/** Has the system start the program of a linked machine, of which several may run here. */
export class StartEntry {
  private readonly script: string;
  private readonly unit: string;

  constructor(
    private readonly folder: string,
    computerId: string,
  ) {
    this.script = join(folder, "start.sh");
    this.unit = `tovane-${computerId}.service`;
  }

  /** As a service the program runs from now on; by cron it first starts with the machine. */
  async add(command: readonly string[], token: string): Promise<StartWay> {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    const values = passedOn.flatMap((name) =>
      process.env[name] ? [[name, process.env[name]]] : [],
    );
    const variables = [...values, [COMPUTER_TOKEN_VARIABLE, token]].map(
      ([name, value]) => `export ${name}=${quoted(String(value))}`,
    );
    const lines = ["#!/bin/sh", ...variables, `exec ${command.map(quoted).join(" ")}`];
    writeFileSync(this.script, `${lines.join("\n")}\n`, { mode: 0o700 });
    if (await this.addService()) return "service";
    return (await this.changeCron((lines) => [...lines, this.cronLine])) ? "cron" : null;
  }

  /** The machine is no computer of any space any more. */
  async remove(): Promise<void> {
    await this.removeService();
    await this.changeCron((lines) => lines);
    rmSync(this.script, { force: true });
  }

  private async addService(): Promise<boolean> {
    mkdirSync(unitFolder(), { recursive: true });
    const unit = `[Unit]
Description=Makes this machine a computer of a Tovane space

[Service]
Environment=${KEPT_VARIABLE}=1
ExecStart=/bin/sh "${this.script.replaceAll("%", "%%")}"
Restart=on-failure
RestartSec=2

[Install]
WantedBy=default.target
`;
    writeFileSync(join(unitFolder(), this.unit), unit);
    const isStarted =
      (await succeeds("systemctl", "--user", "daemon-reload")) &&
      (await succeeds("systemctl", "--user", "enable", this.unit)) &&
      (await succeeds("systemctl", "--user", "restart", this.unit));
    // Else it would wait until the user signs in.
    if (isStarted) await succeeds("loginctl", "enable-linger");
    else await this.removeService();
    return isStarted;
  }

  private async removeService() {
    await succeeds("systemctl", "--user", "disable", this.unit);
    rmSync(join(unitFolder(), this.unit), { force: true });
  }

  private get cronLine(): string {
    return `@reboot /bin/sh ${quoted(this.script).replaceAll("%", "\\%")} >/dev/null 2>&1`;
  }

  /** The lines are those of the user, without the one of this machine. */
  private async changeCron(change: (lines: string[]) => string[]): Promise<boolean> {
    const { exitCode, stdout, stderr } = await run("crontab", ["-l"]);
    // Whatever else has failed, the lines of the user must not be lost.
    if (exitCode !== 0 && !/no crontab/i.test(stderr)) return false;
    const before = stdout.split("\n");
    while (before.at(-1) === "") before.pop();
    const after = change(before.filter((line) => line !== this.cronLine));
    if (after.join("\n") === before.join("\n")) return true;
    return (await run("crontab", ["-"], `${after.join("\n")}\n`)).exitCode === 0;
  }
}

function unitFolder(): string {
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "systemd/user");
}

async function succeeds(program: string, ...args: string[]): Promise<boolean> {
  return (await run(program, args)).exitCode === 0;
}

function run(program: string, args: string[], input?: string) {
  const env = { ...process.env, LC_ALL: "C" };
  return runProcess(program, args, { cwd: "/", env, input, timeoutMs: 10_000 });
}

/** As one word for a shell. */
function quoted(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
