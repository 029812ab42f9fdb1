/** Gathers what comes from somewhere until it is taken. */
export class Arrivals<Item> {
  /** Nothing comes any more, but some may not be taken yet. */
  isOver = false;
  /** Why it is over, if that was no ordinary end. */
  error: unknown = null;

  private items: Item[] = [];
  private wake = () => {};

  constructor(source: AsyncIterable<Item>) {
    void this.gather(source);
  }

  /** Settles when there is something to take, or nothing will come. */
  async some(): Promise<void> {
    if (this.items.length > 0 || this.isOver) return;
    await new Promise<void>((resolve) => {
      this.wake = resolve;
    });
  }

  take(): Item[] {
    return this.items.splice(0);
  }

  private async gather(source: AsyncIterable<Item>) {
    try {
      for await (const item of source) {
        this.items.push(item);
        this.wake();
      }
    } catch (error) {
      this.error = error;
    }
    this.isOver = true;
    this.wake();
  }
}
