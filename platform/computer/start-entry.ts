import { spawn } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  watchFile,
  writeFileSync,
} from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { ownStreams } from "#shared/device/kept-files.ts";
import { manyThreads } from "#shared/device/node-program.ts";
import { runProcess } from "#shared/device/run-process.ts";
import { deviceEnvironment } from "./shells/environment.ts";

/** Set where the system starts the program again after it has failed. */
const keptVariable = "TOVANE_KEPT_RUNNING";

const isKeptRunning = process.env[keptVariable] === "1";

/** Ends this program for the next one. The system starts that once this one counts as failed. */
export function leave(): never {
  return process.exit(isKeptRunning ? 1 : 0);
}

/** By which way a program starts with its machine: one that the system keeps running, or a line for cron. */
export type StartWay = "service" | "cron" | null;

/** What the programs that the user starts have, and those of the system lack. */
const passedOn = ["PATH", "HOME", "LANG", "SHELL", "USER"];

/** How often a program looks at its script. The system has only so many watchers, and may have none left. */
const lookMs = 2000;

export interface Program {
  /** Node.js, what it runs, and what that is told. */
  command: readonly [node: string, script: string, ...args: string[]];
  variables?: Record<string, string>;
}

/** Has the system start a program of a computer, of which several may run on this machine. */
export class StartEntry {
  private readonly script: string;
  private readonly unit: string;

  constructor(
    private readonly folder: string,
    name: string,
  ) {
    this.script = join(folder, "start.sh");
    this.unit = `tovane-${name}.service`;
  }

  /** As a service the program runs from now on; by cron it first starts with the machine. */
  async add(program: Program): Promise<StartWay> {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    // First, since the one that runs ends with the new script, by what the system knows of its unit then.
    const hasUnit = await this.writeUnit();
    replaceFile(this.script, scriptFor(program), { mode: 0o700 });
    if (hasUnit && (await this.startService())) return "service";
    await this.removeService();
    return (await this.changeCron((lines) => [...lines, this.cronLine])) ? "cron" : null;
  }

  /** The program ends as soon as it sees that. */
  async remove(): Promise<void> {
    await this.removeService();
    await this.changeCron((lines) => lines);
    rmSync(this.script, { force: true });
  }

  /** Whether it starts this very program, and did when this build was installed. Its variables may be those of another shell. */
  isFor({ command }: Program): boolean {
    const script = existsSync(this.script) ? readFileSync(this.script, "utf8") : "";
    return script.includes(buildNote) && script.endsWith(startOf(command));
  }

  /** For the program that this entry has started, before `follow`: an older version may have written the script. */
  renew(program: Program) {
    if (!existsSync(this.script) || this.isFor(program)) return;
    try {
      replaceFile(this.script, scriptFor(program), { mode: 0o700 });
    } catch {
      // The disk may be full. The next start tries again.
    }
  }

  /** For the program that this entry has started: it ends when that is removed, and is to make room for the next when it was written anew. */
  follow(makeRoom: () => void) {
    watchFile(this.script, { persistent: false, interval: lookMs }, () =>
      existsSync(this.script) ? makeRoom() : process.exit(0),
    );
    // The next start tries again.
    if (isKeptRunning) this.renewUnit().catch(() => {});
  }

  /** An older version may have written it. */
  private async renewUnit() {
    const isOld =
      existsSync(this.unitFile) && readFileSync(this.unitFile, "utf8") !== this.unitText;
    if (isOld) await this.writeUnit();
  }

  /** Ends this program, which the entry has started, and has it begin anew. */
  restart(): never {
    if (!isKeptRunning) this.start();
    return leave();
  }

  /** The program goes on when this one has ended, and its terminal is closed. */
  start() {
    const stdio = ownStreams("ignore", "ignore", "ignore");
    const options = { cwd: homedir(), detached: true, stdio };
    spawn("/bin/sh", [this.script], options).unref();
  }

  /** What the user has left running, as by `tmux`, outlasts the program. */
  private get unitText(): string {
    return `[Unit]
Description=Makes this machine a computer of a Tovane space
StartLimitIntervalSec=0

[Service]
Environment=${keptVariable}=1
ExecStart=/bin/sh "${this.script.replaceAll("%", "%%")}"
KillMode=process
Restart=on-failure
RestartSec=1

[Install]
WantedBy=default.target
`;
  }

  private get unitFile(): string {
    return join(unitFolder(), this.unit);
  }

  private writeUnit(): Promise<boolean> {
    mkdirSync(unitFolder(), { recursive: true });
    replaceFile(this.unitFile, this.unitText);
    return succeeds("systemctl", "--user", "daemon-reload");
  }

  private async startService(): Promise<boolean> {
    const isStarted =
      (await succeeds("systemctl", "--user", "enable", this.unit)) &&
      (await succeeds("systemctl", "--user", "start", this.unit));
    if (isStarted) await linger();
    return isStarted;
  }

  private async removeService() {
    await succeeds("systemctl", "--user", "disable", this.unit);
    // The program may still run, and the system is to know until its end how that goes.
    rmSync(this.unitFile, { force: true });
    await stopLingering();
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

/** By which the next build at the same place sees that an older one may run. */
const buildNote = `# Written by build ${import.meta.env.BUILD_NUMBER}.\n`;

function scriptFor({ command, variables = {} }: Program): string {
  const own = deviceEnvironment();
  const ofUser = Object.fromEntries(passedOn.map((name) => [name, own[name]]));
  const values = { ...ofUser, ...manyThreads, ...variables };
  const exports = Object.entries(values).flatMap(([name, value]) =>
    value ? [`export ${name}=${quoted(value)}`] : [],
  );
  return `#!/bin/sh
${buildNote}${exports.join("\n")}
${startOf(command)}`;
}

function startOf([node, ...script]: Program["command"]): string {
  const [file, ...args] = script.map(quoted);
  return `node=${quoted(node)}
# An update of Node.js may have removed the version before.
[ -e "$node" ] || node=$(command -v node)
# Without its files the program was removed, and it is no failure.
[ -e "$node" ] && [ -e ${file} ] || exit 0
# The input that cron gives has ended already, and the program would end with it.
exec "$node" ${[file, ...args].join(" ")} </dev/null
`;
}

function unitFolder(): string {
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "systemd/user");
}

/** There when the user's programs start with the machine only because of ours. */
const lingerNote = () => join(unitFolder(), "tovane-lingers");

/** Else the program would wait until the user signs in. */
async function linger() {
  const user = String(process.getuid?.());
  const { stdout } = await run("loginctl", ["show-user", user, "--property=Linger"]);
  if (stdout.includes("yes")) return;
  if (await succeeds("loginctl", "enable-linger")) writeFileSync(lingerNote(), "");
}

/** Unless another computer of this user needs it. */
async function stopLingering() {
  if (!existsSync(lingerNote())) return;
  if (readdirSync(unitFolder()).some((name) => /^tovane-.*\.service$/.test(name))) return;
  await succeeds("loginctl", "disable-linger");
  rmSync(lingerNote());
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
