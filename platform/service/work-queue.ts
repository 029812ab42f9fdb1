/** Does one thing after the other. */
export class WorkQueue {
  private last: Promise<unknown> = Promise.resolve();
  /** What nobody has come after yet. */
  private readonly waiting = new Map<string, Promise<unknown>>();

  run<Result>(work: () => Promise<Result>): Promise<Result> {
    this.waiting.clear();
    return this.add(work);
  }

  /** For a question: who asks the same while it waits for its turn gets the same answer. */
  ask<Result>(question: string, work: () => Promise<Result>): Promise<Result> {
    const known = this.waiting.get(question) as Promise<Result> | undefined;
    if (known) return known;
    const answer: Promise<Result> = this.add(() => {
      if (this.waiting.get(question) === answer) this.waiting.delete(question);
      return work();
    });
    this.waiting.set(question, answer);
    return answer;
  }

  private add<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.last.then(work);
    this.last = result.catch(() => {});
    return result;
  }
}
