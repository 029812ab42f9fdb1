/** Runs steps in their order: at once, unless one before them still waits for something. */
export class StepQueue {
  private last: Promise<void> | null = null;

  add(step: () => void | Promise<void>) {
    const running = this.last ? this.last.then(step) : step();
    if (!(running instanceof Promise)) return;
    const last = running
      // A fault of one listener must not cost the steps behind it.
      .catch((error) =>
        queueMicrotask(() => {
          throw error;
        }),
      )
      .then(() => {
        if (this.last === last) this.last = null;
      });
    this.last = last;
  }
}
