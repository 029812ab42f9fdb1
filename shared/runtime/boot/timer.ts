import { action } from "mobx";

/** One wait at a time: starting it while it runs does nothing. What it calls runs as an action. */
export class Timer {
  private handle: ReturnType<typeof setTimeout> | null = null;

  get isRunning(): boolean {
    return this.handle !== null;
  }

  start(delayMs: number, onDue: () => void) {
    this.handle ??= setTimeout(
      action(() => {
        this.handle = null;
        onDue();
      }),
      delayMs,
    );
  }

  stop() {
    if (this.handle !== null) clearTimeout(this.handle);
    this.handle = null;
  }
}
