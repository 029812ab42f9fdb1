export type TooltipTrigger = "pointer" | "focus";

export interface TooltipFacts {
  isPageVisible: boolean;
  isElementShown: boolean;
  isPointerOver: boolean;
  isFocusWithin: boolean;
  isWindowFocused: boolean;
}

/**
 * Decides whether a tooltip that was asked for a moment ago may still open. Every change that takes
 * the user elsewhere begins a new epoch, and an intent of an older epoch is stale.
 */
export class TooltipIntentGuard {
  private epoch = 0;
  private isPointerBlocked = false;
  private interactivePanelCount = 0;
  private isWindowHidden = false;

  captureIntent(): number {
    return this.epoch;
  }

  canOpen(trigger: TooltipTrigger, epoch: number, facts: TooltipFacts): boolean {
    if (epoch !== this.epoch || this.isPointerBlocked || this.interactivePanelCount > 0) {
      return false;
    }
    if (!facts.isPageVisible || !facts.isElementShown) return false;
    return trigger === "pointer"
      ? facts.isPointerOver
      : facts.isFocusWithin && facts.isWindowFocused;
  }

  /** A context menu opens: no tooltip until the pointer has left the element. */
  noteInteractiveTransition() {
    this.isPointerBlocked = true;
    this.epoch++;
  }

  releasePointerBlock() {
    if (!this.isPointerBlocked) return;
    this.isWindowHidden = false;
    this.isPointerBlocked = false;
    this.epoch++;
  }

  noteInteractivePanelOpened() {
    this.interactivePanelCount++;
    this.isPointerBlocked = true;
    this.epoch++;
  }

  noteInteractivePanelClosed() {
    if (this.interactivePanelCount === 0) return;
    this.interactivePanelCount--;
    if (this.interactivePanelCount === 0) this.isPointerBlocked = false;
    this.epoch++;
  }

  noteWindowHidden() {
    this.isWindowHidden = true;
    this.isPointerBlocked = true;
    this.epoch++;
  }

  noteWindowBlurred() {
    this.epoch++;
  }

  noteWindowVisible() {
    if (!this.isWindowHidden) return;
    this.isWindowHidden = false;
    if (this.interactivePanelCount === 0) this.isPointerBlocked = false;
    this.epoch++;
  }
}
