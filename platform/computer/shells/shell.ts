import { closeSync, constants, openSync } from "node:fs";
import type { IPty } from "@lydell/node-pty";
import { graceMs } from "#shared/device/process-guard.ts";
import type { Caller } from "../calls.ts";
import type { Screen } from "./screen.ts";

/** What comes within this time goes out together: a program may write each sign by itself. */
const BURST_MS = 4;
const BUSY_RETRY_MS = 20;
/** When so much has not been drawn or told yet, the shell's programs wait. */
const MAX_WAITING = 2 ** 18;

interface Follower {
  /** So many answers are on their way that draw the screen. What comes after that is held back until then. */
  awaited: number;
  held: string;
}

/** A shell that runs, with all who follow it. */
export class Shell {
  readonly createdAt = Date.now();
  private readonly followers = new Map<Caller, Follower>();
  private untold = "";
  private undrawn = 0;
  private pause: NodeJS.Timeout | undefined;
  private timer: NodeJS.Timeout | null = null;
  private exitCode: number | null = null;
  private hasEnded = false;

  constructor(
    readonly id: string,
    readonly name: string,
    readonly cwd: string,
    private readonly process: IPty,
    private readonly screen: Screen,
    private readonly onEnd: () => void,
  ) {
    // Once nobody has the shell's end open, the system may drop what was written last. Its path is no part of the type.
    const { ptsName } = process as IPty & { ptsName: string };
    const shellsEnd = openSync(ptsName, constants.O_RDWR | constants.O_NOCTTY);
    process.onData((data) => this.take(data));
    process.onExit(({ exitCode }) => {
      closeSync(shellsEnd);
      clearInterval(this.pause);
      this.exitCode = exitCode;
      this.tellSoon();
    });
  }

  follow(caller: Caller): Follower {
    const follower = this.followers.get(caller) ?? { awaited: 0, held: "" };
    this.followers.set(caller, follower);
    return follower;
  }

  leave(caller: Caller) {
    this.followers.delete(caller);
  }

  /** Draws the screen. The caller is told all that comes after that, and only once it has the answer. */
  async attach(caller: Caller): Promise<string> {
    const follower = this.follow(caller);
    this.tell();
    follower.awaited++;
    follower.held = "";
    const text = await this.screen.draw();
    setImmediate(() => {
      if (--follower.awaited > 0 || this.followers.get(caller) !== follower) return;
      this.send(caller, follower.held);
      if (this.hasEnded) this.sendEnd(caller);
    });
    return text;
  }

  write(data: string) {
    this.process.write(data);
  }

  resize(cols: number, rows: number) {
    this.process.resize(cols, rows);
    this.screen.resize(cols, rows);
  }

  kill() {
    this.process.kill("SIGHUP");
    setTimeout(() => this.exitCode === null && this.process.kill("SIGKILL"), graceMs);
  }

  private take(data: string) {
    this.undrawn += data.length;
    this.screen.write(data, () => {
      this.undrawn -= data.length;
      this.balance();
    });
    this.untold += data;
    this.balance();
    this.tellSoon();
  }

  private balance() {
    const isFull = this.undrawn > MAX_WAITING || this.untold.length > MAX_WAITING;
    if (isFull === (this.pause !== undefined)) return;
    if (isFull && isAlive(this.process)) {
      this.process.pause();
      // After its end there are 200 ms to read the rest, which is never much.
      this.pause = setInterval(() => isAlive(this.process) || this.goOn(), 50);
    } else this.goOn();
  }

  private goOn() {
    clearInterval(this.pause);
    this.pause = undefined;
    this.process.resume();
  }

  private tellSoon(ms = BURST_MS) {
    this.timer ??= setTimeout(() => {
      this.timer = null;
      const isBusy = [...this.followers.keys()].some((caller) => caller.isBusy);
      if (isBusy) return this.tellSoon(BUSY_RETRY_MS);
      this.tell();
      if (this.exitCode !== null) this.end();
    }, ms);
  }

  private tell() {
    const { untold } = this;
    this.untold = "";
    for (const [caller, follower] of this.followers) {
      if (follower.awaited > 0) follower.held += untold;
      else this.send(caller, untold);
    }
    this.balance();
  }

  private end() {
    this.hasEnded = true;
    this.onEnd();
    for (const [caller, { awaited }] of this.followers) if (awaited === 0) this.sendEnd(caller);
  }

  private send(caller: Caller, data: string) {
    if (data) caller.send({ type: "terminal.output", sessionId: this.id, data });
  }

  private sendEnd(caller: Caller) {
    const { id: sessionId, exitCode } = this;
    caller.send({ type: "terminal.exit", sessionId, exitCode: exitCode ?? 0 });
  }
}

function isAlive({ pid }: IPty): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
