/** So much of a shell's output goes out at once: about as much as an emulator keeps. */
const burst = 400_000;

/** More than this is a flood, which nobody reads. */
const perSecond = 250_000;

/** Nobody shall wait longer for the screen, however large it is. */
const maxWaitMs = 500;

/** What a caller may still be told of a shell. The last piece may go beyond it, and is then waited off. */
export class Allowance {
  private left = burst;
  private countedAt = performance.now();

  /** How long until there is some again. */
  get waitMs(): number {
    const now = performance.now();
    this.left = Math.min(burst, this.left + ((now - this.countedAt) * perSecond) / 1000);
    this.countedAt = now;
    return Math.max(0, (-this.left * 1000) / perSecond);
  }

  spend(length: number) {
    this.left = Math.max(this.left - length, (-maxWaitMs * perSecond) / 1000);
  }
}
