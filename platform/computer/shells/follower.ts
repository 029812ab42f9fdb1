import { setImmediate as untilNextTurn } from "node:timers/promises";
import type { Caller } from "../calls.ts";
import { Allowance } from "./allowance.ts";

/** So much may be on its way to a caller who says what they have taken. */
const maxAhead = 100_000;

/** Shorter pauses would have the screen drawn over and over while a program floods. */
const catchUpMs = 100;

/** Who misses more than this from one look to the next can't follow yet. */
const floodLength = 25_000;
/** A program may pause in the midst of a flood. */
const calmMs = 300;

/** What a follower needs of its shell. */
interface Followed {
  readonly id: string;
  /** Null until the shell has ended and all that it wrote was told. */
  readonly finalCode: number | null;
  /** Tells everybody what was written up to now, and draws the screen as it is then. */
  draw(): Promise<string>;
  /** Draws nothing but the screen. */
  glimpse(): Promise<string>;
}

/**
 * Tells one caller what a shell writes. Who can't take so much sees the screen now and then instead, and gets all lines
 * that an emulator keeps once the flood is over. So no caller slows a shell down.
 */
export class Follower {
  /** What was written since the screen was drawn, while that is not told yet; else null. */
  private held: string | null = null;
  private isBehind = false;
  /** How much was written since the last look that the caller was not told. */
  private missed = 0;
  private floodedAt = 0;
  private catchingUp: NodeJS.Timeout | undefined;
  private isPaused = false;
  private lastDrawing: Promise<void> = Promise.resolve();
  private readonly allowance = new Allowance();
  /** How much the caller was told in all, and has taken of that; null when they do not say. */
  private told = 0;
  private taken: number | null = null;

  constructor(
    private readonly caller: Caller,
    private readonly shell: Followed,
  ) {}

  /** Draws the screen. What is written after that is told only once the caller has the answer. */
  attach(): Promise<string> {
    this.isPaused = false;
    // It may be for another window than before.
    this.taken = null;
    if (this.isBehind) this.fallBehind();
    return this.drawInTurn((screen) => screen);
  }

  /** The caller hears only of the shell's end until it attaches again. */
  pause() {
    this.isPaused = true;
  }

  noteTaken(at: number) {
    this.taken = Math.max(this.taken ?? 0, at);
    if (this.isBehind) this.fallBehind();
  }

  tell(data: string) {
    if (!data || this.isPaused) return;
    if (this.held !== null) this.held += data;
    else if (!this.isBehind && this.canTake()) this.send("terminal.output", data);
    else {
      this.missed += data.length;
      if (!this.isBehind) this.fallBehind();
    }
  }

  /** Who is told only of the end hears of it at once, all others after the rest. */
  tellEnd() {
    const { id: sessionId, finalCode: exitCode } = this.shell;
    if (exitCode === null) return;
    if (!this.isPaused && this.isBehind) return this.fallBehind();
    if (!this.isPaused && this.held !== null) return;
    this.caller.send({ type: "terminal.exit", sessionId, exitCode });
  }

  /** Much of what the caller was told is not taken yet. The shell's end does not wait for somebody who does not look. */
  private get isAhead(): boolean {
    const hasEnded = this.shell.finalCode !== null;
    return !hasEnded && this.taken !== null && this.told - this.taken > maxAhead;
  }

  private canTake(): boolean {
    return !this.isAhead && !this.caller.isBusy && this.allowance.waitMs === 0;
  }

  private fallBehind() {
    this.isBehind = true;
    // Else it goes on when the caller has taken more.
    if (this.isAhead) return;
    const waitMs = Math.max(catchUpMs, this.allowance.waitMs);
    this.catchingUp ??= setTimeout(() => this.catchUp(), waitMs);
  }

  private catchUp() {
    if (!this.isPaused && !this.canTake()) {
      this.catchingUp = undefined;
      return this.fallBehind();
    }
    if (this.stillFloods() && !this.isPaused) return void this.showScreen();
    void this.drawInTurn((screen) => {
      this.catchingUp = undefined;
      this.isBehind = false;
      if (!this.isPaused) this.send("terminal.replay", screen);
    });
  }

  private stillFloods(): boolean {
    if (this.missed > floodLength) this.floodedAt = performance.now();
    this.missed = 0;
    const hasEnded = this.shell.finalCode !== null;
    return !hasEnded && performance.now() - this.floodedAt < calmMs;
  }

  private async showScreen() {
    const screen = await this.shell.glimpse();
    this.catchingUp = undefined;
    if (!this.isPaused) this.send("terminal.replay", screen);
    this.fallBehind();
  }

  /** One drawing after the other: between two of them all is told that was written meanwhile. */
  private drawInTurn<Result>(use: (screen: string) => Result): Promise<Result> {
    const used = this.lastDrawing.then(async () => {
      const drawing = this.shell.draw();
      this.held = "";
      return use(await drawing);
    });
    this.lastDrawing = used.then(async () => {
      await untilNextTurn();
      const held = this.held ?? "";
      this.held = null;
      this.tell(held);
      this.tellEnd();
    });
    return used;
  }

  private send(type: "terminal.output" | "terminal.replay", data: string) {
    this.allowance.spend(data.length);
    this.told += data.length;
    this.caller.send({ type, sessionId: this.shell.id, data, at: this.told });
  }
}
