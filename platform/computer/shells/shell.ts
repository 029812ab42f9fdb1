import { closeSync, constants, openSync } from "node:fs";
import type { IPty } from "@lydell/node-pty";
import { keepFromPrograms } from "#shared/device/kept-files.ts";
import { graceMs, guardGroup } from "#shared/device/process-guard.ts";
import { sealOfMarks, sizeMark } from "#shared/terminal/set-up-emulator.ts";
import type { InputMark, TerminalView } from "#shared/types/terminal.ts";
import type { Caller } from "../calls.ts";
import { Follower } from "./follower.ts";
import { foregroundCommand, hasPrograms } from "./foreground-command.ts";
import { keepLastOutput } from "./last-output.ts";
import type { Screen } from "./screen.ts";
import { letInputWait } from "./waiting-input.ts";

/** What comes within this time goes out together: a program may write each sign by itself. */
const burstMs = 4;
/** When so much has not been drawn yet, the shell's programs wait. */
const maxWaiting = 2 ** 18;

/** A shell that runs, with all who follow it. */
export class Shell {
  readonly createdAt = Date.now();
  private readonly followers = new Map<Caller, Follower>();
  /** How far the input of each tab has come. */
  private readonly typed = new Map<string, number>();
  private untold = "";
  private undrawn = 0;
  private hasNews = true;
  private pause: NodeJS.Timeout | undefined;
  private timer: NodeJS.Timeout | null = null;
  private exitCode: number | null = null;
  /** Null until it has ended and all that it wrote was told. */
  finalCode: number | null = null;

  constructor(
    readonly id: string,
    readonly name: string,
    readonly cwd: string,
    /** It was begun for one command, and ends with that. */
    private readonly isForCommand: boolean,
    private readonly process: IPty,
    private readonly screen: Screen,
    private readonly onEnd: () => void,
  ) {
    // Once nobody has the shell's end open, the system may drop what was written last. Its path is no part of the type.
    const { fd, ptsName } = process as IPty & { fd: number; ptsName: string };
    const shellsEnd = openSync(ptsName, constants.O_RDWR | constants.O_NOCTTY);
    // Shells that came later may hold this one's terminal open, so that its end alone would not reach it.
    const release = guardGroup(process.pid);
    keepLastOutput(process);
    letInputWait(process);
    const closeToPrograms = keepFromPrograms(fd);
    process.onData((data) => this.take(data.replaceAll(sealOfMarks, "")));
    process.onExit(({ exitCode, signal }) => {
      closeSync(shellsEnd);
      closeToPrograms();
      release();
      clearInterval(this.pause);
      // As shells say it. By itself the code of what was killed is that of a success.
      this.exitCode = signal ? 128 + signal : exitCode;
      this.tellSoon();
    });
  }

  /** What the screen has shown since somebody asked last, as a text below which another shell can begin. Null when nothing. */
  get news(): string | null {
    if (!this.hasNews) return null;
    this.hasNews = false;
    return this.screen.drawEnded();
  }

  get command(): string | null {
    return foregroundCommand(this.process);
  }

  /** Whether its end would cut something off. */
  get isAtWork(): boolean {
    return this.isForCommand || hasPrograms(this.process);
  }

  /** Shows first what an earlier shell has left. */
  beginBelow(keptScreen: string) {
    const { cols, rows } = this.process;
    this.take(keptScreen + sizeMark({ cols, rows }));
  }

  follow(caller: Caller): Follower {
    const follower = this.followers.get(caller) ?? new Follower(caller, this);
    this.followers.set(caller, follower);
    return follower;
  }

  leave(caller: Caller) {
    this.followers.get(caller)?.pause();
    this.followers.delete(caller);
  }

  /** Tells everybody what was written up to now, and draws the screen as it is then. */
  draw(): Promise<string> {
    this.tell();
    return this.screen.draw();
  }

  /** Draws nothing but the screen, as it is by now. */
  glimpse(): Promise<string> {
    return this.screen.glimpse();
  }

  /** What is marked as known already is not typed once more. */
  write(data: string, { from, count }: InputMark = {}) {
    if (from !== undefined && count !== undefined) {
      if (count <= (this.typed.get(from) ?? 0)) return;
      this.typed.set(from, count);
    }
    this.screen.noteTyped();
    this.process.write(data);
  }

  /** All who show the shell follow its size. */
  adapt({ cols, rows, colors }: TerminalView) {
    if (colors) this.screen.setTheme(colors);
    if (cols === this.process.cols && rows === this.process.rows) return;
    this.process.resize(cols, rows);
    this.take(sizeMark({ cols, rows }));
  }

  kill() {
    this.process.kill("SIGHUP");
    setTimeout(() => this.exitCode === null && this.process.kill("SIGKILL"), graceMs);
  }

  private take(data: string) {
    this.hasNews = true;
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
    const isFull = this.undrawn > maxWaiting;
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

  private tellSoon() {
    this.timer ??= setTimeout(() => {
      this.timer = null;
      this.tell();
      if (this.exitCode !== null) this.end(this.exitCode);
    }, burstMs);
  }

  private tell() {
    const { untold } = this;
    this.untold = "";
    for (const follower of this.followers.values()) follower.tell(untold);
  }

  private end(exitCode: number) {
    this.finalCode = exitCode;
    this.onEnd();
    for (const follower of this.followers.values()) follower.tellEnd();
  }
}

function isAlive({ pid }: IPty): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
