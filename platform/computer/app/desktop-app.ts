import { type ChildProcess, spawn } from "node:child_process";
import { z } from "zod";
import { type Methods, method } from "../calls.ts";

export type AppState = "open" | "starting" | "closed" | "crash-looping";

/** Who dies so often within so long is not started again. */
const maxCrashes = 3;
const crashSpanMs = 60_000;

const none = z.object({});

/** Keeps the desktop program running on a computer that has no user, from "open" to "close". */
export class DesktopApp {
  state: AppState = "closed";
  /** Null while it is closed, and once it has died too often. */
  private process: ChildProcess | null = null;
  private crashTimes: number[] = [];

  constructor(
    private readonly script: string,
    private readonly environment: NodeJS.ProcessEnv,
    private readonly onChange: (state: AppState) => void,
  ) {}

  methods(): Methods {
    return {
      "app-lifecycle.open": method(none, () => this.open()),
      "app-lifecycle.close": method(none, () => this.close()),
    };
  }

  /** It stands, and has found this computer. */
  noteConnected() {
    if (this.process) this.enter("open");
  }

  private open() {
    if (!this.process) {
      this.crashTimes = [];
      this.start();
    }
    return { success: true };
  }

  private close() {
    this.process?.kill();
    this.process = null;
    this.enter("closed");
    return { success: true };
  }

  private start() {
    // It ends with this program, however that goes: by the end of the channel.
    const child = spawn(process.execPath, [this.script], {
      env: this.environment,
      stdio: ["ignore", "ignore", "ignore", "ipc"],
    });
    this.process = child;
    this.enter("starting");
    child.once("exit", () => {
      if (this.process !== child) return;
      this.process = null;
      const now = Date.now();
      this.crashTimes = [...this.crashTimes.filter((time) => now - time < crashSpanMs), now];
      if (this.crashTimes.length < maxCrashes) this.start();
      else this.enter("crash-looping");
    });
  }

  private enter(state: AppState) {
    if (this.state === state) return;
    this.state = state;
    this.onChange(state);
  }
}
