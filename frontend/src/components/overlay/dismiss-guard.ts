import type { MouseEvent } from "react";

/** A click this soon after its panel was dismissed belongs to the press that dismissed it. */
const graceMs = 300;
/** The panel may lie in another page, which hears of the press a little earlier. */
const samePressMs = 50;

/**
 * Keeps the button of an open panel from opening it again: the press on the button has already closed
 * the panel as one beside it, and the click comes after. The user's clock has no say in that: once it is set back, no
 * menu would open again.
 */
export class DismissGuard {
  private dismissedAt = Number.NEGATIVE_INFINITY;
  private pressedAt = Number.POSITIVE_INFINITY;

  noteDismissed() {
    this.dismissedAt = performance.now();
  }

  notePress() {
    this.pressedAt = performance.now();
  }

  get wasJustDismissed(): boolean {
    return performance.now() - this.dismissedAt < graceMs;
  }

  /** A press that came well after the dismissal is a new one, and one that is held down for long is not. */
  ignores({ detail }: MouseEvent): boolean {
    const isFromPointer = detail > 0 && Number.isFinite(this.pressedAt);
    if (!isFromPointer) return this.wasJustDismissed;
    return this.dismissedAt >= this.pressedAt - samePressMs;
  }
}
