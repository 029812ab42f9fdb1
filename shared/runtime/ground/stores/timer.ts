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

  /** Takes the place of a wait that runs. */
  restart(delayMs: number, onDue: () => void) {
    this.stop();
    this.start(delayMs, onDue);
  }

  stop() {
    if (this.handle !== null) clearTimeout(this.handle);
    this.handle = null;
  }
}
