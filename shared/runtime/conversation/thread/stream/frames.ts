import { action } from "mobx";

/** A hidden page gets no frames, and must not hold a reply back for that. */
const frameOverdueMs = 250;

/** Gathers what a stream has to do in the next frame, so that its observers run once. */
export class Frames {
  private steps: (() => void)[] = [];
  private timer: ReturnType<typeof setTimeout> | null = null;

  constructor(
    private readonly scheduleFrame: (callback: () => void) => void,
    /** Runs after the steps; `isOverdue` when no frame came. */
    private readonly onFrame: (isOverdue: boolean) => void,
  ) {}

  request(step?: () => void) {
    if (step) this.steps.push(step);
    if (this.timer !== null) return;
    const timer = setTimeout(() => this.run(true), frameOverdueMs);
    this.timer = timer;
    this.scheduleFrame(() => {
      if (this.timer === timer) this.run(false);
    });
  }

  @action private run(isOverdue: boolean) {
    clearTimeout(this.timer ?? undefined);
    this.timer = null;
    for (const step of this.steps.splice(0)) step();
    this.onFrame(isOverdue);
  }
}
