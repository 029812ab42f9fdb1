/** Runs tasks one after the other, in the order in which they were given. */
export class Turns {
  private last: Promise<unknown> = Promise.resolve();

  /** Resolves when all that was given so far is done. */
  get idle(): Promise<unknown> {
    return this.last;
  }

  /** A failure is that of its caller alone. */
  take<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = this.last.then(task);
    this.last = result.catch(() => {});
    return result;
  }
}
