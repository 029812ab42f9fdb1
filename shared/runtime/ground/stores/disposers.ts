export type Disposer = () => void;

/** Collects what a store has started, so that its `close` ends all of it. */
export class Disposers {
  private held: Disposer[] = [];

  add(...disposers: (Disposer | null | undefined)[]) {
    for (const disposer of disposers) if (disposer) this.held.push(disposer);
  }

  dispose() {
    const held = this.held;
    this.held = [];
    for (const disposer of held) disposer();
  }
}
