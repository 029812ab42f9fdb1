import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { graceMs } from "#shared/device/process-guard.ts";
import { COMPUTER_TOKEN_VARIABLE } from "#shared/types/computer-line.ts";
import type { MachineTokens } from "../../auth/machine-tokens.ts";
import type { TimerClock } from "../../contract.ts";

const firstRetryMs = 1000;
const lastRetryMs = 30_000;

interface Program {
  script: string;
  serviceUrl: string;
  computerId: string;
  home: string;
  /** What the program remembers lies here. */
  stateFolder: string;
  /** The desktop program that it looks after, and the data folder by which that knows the service. */
  app: { script: string; SERVICE_DATA: string } | null;
}

/** Keeps the program of one computer running while that is switched on. */
export class ComputerProgram {
  /** Ends the program, or what waits to start it; null while it is switched off. */
  private end: (() => void) | null = null;
  private ended: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly program: Program,
    private readonly machineTokens: MachineTokens,
    private readonly clock: TimerClock,
  ) {}

  switchOn(): void {
    if (!this.end) this.start(firstRetryMs);
  }

  /** Settles once nothing of it runs any more. */
  async switchOff(): Promise<void> {
    this.end?.();
    this.end = null;
    await this.ended;
  }

  private start(retryMs: number) {
    let isWanted = true;
    this.end = () => {
      isWanted = false;
    };
    void this.machineTokens.sign(this.program.computerId).then((token) => {
      if (isWanted) this.run(token, retryMs);
    });
  }

  private run(token: string, retryMs: number) {
    const { app, computerId, home, script, serviceUrl, stateFolder } = this.program;
    const args = [script, "--service", serviceUrl, "--computer", computerId, "--home", home];
    args.push("--state", stateFolder);
    if (app) args.push("--app", app.script);
    const startedAt = this.clock.now();
    // It ends with the pipe, however the service ends. Ctrl+C in the service's terminal is not for it.
    const child = spawn(process.execPath, args, {
      env: {
        ...process.env,
        ...(app && { SERVICE_DATA: app.SERVICE_DATA }),
        [COMPUTER_TOKEN_VARIABLE]: token,
      },
      stdio: ["pipe", "ignore", "inherit"],
      detached: true,
    });
    const end = () => this.kill(child);
    this.end = end;
    this.ended = once(child, "close").catch(() => {});
    child.on("error", () => {});
    child.stdin.on("error", () => {});
    child.once("close", () => {
      if (this.end !== end) return;
      const hasRunWell = this.clock.now() - startedAt > lastRetryMs;
      const delayMs = hasRunWell ? firstRetryMs : retryMs;
      const nextMs = Math.min(2 * delayMs, lastRetryMs);
      this.end = this.clock.after(delayMs, () => this.start(nextMs));
    });
  }

  /** One that hangs does not hear the first signal. */
  private kill(child: ChildProcess) {
    child.kill();
    const timer = setTimeout(() => child.kill("SIGKILL"), graceMs);
    child.once("close", () => clearTimeout(timer));
  }
}
