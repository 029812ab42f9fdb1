import type { TreeWriter } from "#shared/device/packed-tree.ts";

/** A packed tree whose pieces come one by one, of which several may be on their way. */
export class ArrivingTree {
  private writer: TreeWriter | null = null;
  private count = 0;
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly open: () => Promise<TreeWriter>) {}

  /** Once one has failed, or is missing, all further ones fail. */
  add(number: number, bytes: Buffer): Promise<void> {
    return this.inTurn(async () => {
      if (this.count !== number) throw new Error("A piece of the copy is missing.");
      this.writer ??= await this.open();
      await this.writer.add(bytes);
      this.count++;
    });
  }

  /** Answers the state that the tree had. */
  end(): Promise<{ state: string; renamedCount: number }> {
    return this.inTurn(async () => {
      if (!this.writer) throw new Error("Nothing has come of the copy.");
      return { state: await this.writer.end(), renamedCount: this.writer.renamedCount };
    });
  }

  close(): Promise<void> {
    return this.inTurn(async () => this.writer?.close());
  }

  private inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.last.then(work);
    this.last = done.catch(() => {});
    return done;
  }
}
