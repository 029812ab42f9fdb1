import type { Refusal } from "./operations.ts";

interface Waiting {
  /** What ends before that is not what it waits for. */
  hasBegun: boolean;
  resolve(): void;
  reject(reason: Refusal): void;
}

/** Operations that wait until a tab has come to its next page. */
export class Arrivals {
  private waiting: Waiting[] = [];

  next(): Promise<void> {
    const arrived = new Promise<void>((resolve, reject) => {
      this.waiting.push({ hasBegun: false, resolve, reject });
    });
    // Its caller may have heard of the failure by another way.
    arrived.catch(() => {});
    return arrived;
  }

  begin() {
    for (const one of this.waiting) one.hasBegun = true;
  }

  /** Who waits by now has waited for this page. Answers what tells them. */
  arrive(): () => void {
    const arrived = this.waiting.splice(0);
    return () => {
      for (const { resolve } of arrived) resolve();
    };
  }

  /** The page that has begun to load does not come. */
  fail(reason: Refusal) {
    const failed = this.waiting.filter(({ hasBegun }) => hasBegun);
    this.waiting = this.waiting.filter(({ hasBegun }) => !hasBegun);
    for (const { reject } of failed) reject(reason);
  }

  end(reason: Refusal) {
    this.begin();
    this.fail(reason);
  }
}
