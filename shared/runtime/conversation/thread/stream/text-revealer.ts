import { action, observable } from "mobx";

/** The share of the hidden characters that a frame shows, and the least that it does. */
const revealShare = 0.12;
const leastStep = 0.5;
/** How many characters are left to reveal after a jump. */
const catchUpTail = 20;

export type FrameScheduler = (step: () => void) => void;

/** Shows a growing text at an even pace, however its pieces arrive. */
export class TextRevealer {
  @observable private accessor cursor = 0;
  private target = 0;
  private isScheduled = false;

  constructor(
    private readonly scheduleFrame: FrameScheduler,
    /** Further behind than this, it jumps. */
    private readonly maxBehind = 200,
  ) {}

  get revealedLength(): number {
    return Math.floor(this.cursor);
  }

  get isBehind(): boolean {
    return this.cursor < this.target;
  }

  push(length: number) {
    this.target = length;
    this.schedule();
  }

  @action flush() {
    this.cursor = this.target;
  }

  reset() {
    this.target = 0;
    this.flush();
  }

  /** Never cuts a character of two code units in half. */
  reveal(text: string): string {
    const length = this.revealedLength;
    if (length >= text.length) return text;
    const splitsPair = (text.codePointAt(length - 1) ?? 0) > 0xffff;
    return text.slice(0, splitsPair ? length - 1 : length);
  }

  private schedule() {
    if (this.isScheduled) return;
    this.isScheduled = true;
    this.scheduleFrame(() => this.tick());
  }

  @action private tick() {
    this.isScheduled = false;
    const behind = this.target - this.cursor;
    if (behind <= 0) return;
    this.cursor =
      behind > this.maxBehind
        ? this.target - catchUpTail
        : Math.min(this.target, this.cursor + Math.max(leastStep, behind * revealShare));
    if (this.isBehind) this.schedule();
  }
}
