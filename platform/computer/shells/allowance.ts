/** So much of a shell's output goes out at once: about as much as an emulator keeps. */
const BURST = 400_000;

/** More than this is a flood, which nobody reads. */
const PER_SECOND = 250_000;

/** Nobody shall wait longer for the screen, however large it is. */
const MAX_WAIT_MS = 500;

/** What a caller may still be told of a shell. The last piece may go beyond it, and is then waited off. */
export class Allowance {
  private left = BURST;
  private countedAt = performance.now();

  /** How long until there is some again. */
  get waitMs(): number {
    const now = performance.now();
    this.left = Math.min(BURST, this.left + ((now - this.countedAt) * PER_SECOND) / 1000);
    this.countedAt = now;
    return Math.max(0, (-this.left * 1000) / PER_SECOND);
  }

  spend(length: number) {
    this.left = Math.max(this.left - length, (-MAX_WAIT_MS * PER_SECOND) / 1000);
  }
}
