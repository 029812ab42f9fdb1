/** So much output of one shell goes out in any second, half of it at once. */
const MAX_PER_SECOND = 2_000_000;

/** What a line may still be told of a shell that floods. The last piece may go beyond it, and is then waited off. */
export class Allowance {
  private left = MAX_PER_SECOND / 2;
  private countedAt = performance.now();

  /** How long until there is some again. */
  get waitMs(): number {
    const now = performance.now();
    const perMs = MAX_PER_SECOND / 2 / 1000;
    this.left = Math.min(MAX_PER_SECOND / 2, this.left + (now - this.countedAt) * perMs);
    this.countedAt = now;
    return this.left > 0 ? 0 : (1 - this.left) / perMs;
  }

  spend(length: number) {
    this.left -= length;
  }
}
