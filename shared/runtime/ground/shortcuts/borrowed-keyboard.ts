import type {} from "../../../types/shell-bridge.ts";
import type { Disposer } from "../stores/disposers.ts";

/** So long the page may take to focus what a key has opened. */
const longestWaitMs = 300;

/**
 * A key that was pressed in a native view brings the keyboard here, for whatever it opens. Until that has the focus, or
 * nothing has come, nobody knows whom the next letters are for.
 */
export class BorrowedKeyboard {
  private stopWatching: Disposer | null = null;

  /** False again once the shell knows where the keyboard stays. */
  get isUndecided(): boolean {
    return this.stopWatching !== null;
  }

  /** While keys are held, what they open is still to come. */
  carryOut(act: () => void, { isHeld = false } = {}) {
    this.stopWatching?.();
    const settleIn = (ms: number, isTaken: boolean) =>
      setTimeout(() => {
        this.stopWatching?.();
        window.tovane?.focus?.settle(isTaken);
      }, ms);
    let timer = isHeld ? undefined : settleIn(longestWaitMs, false);
    const stopFollowing = followFocus(() => {
      clearTimeout(timer);
      // What covers the view says so in the same turn, and then gives the keyboard back with it.
      timer = settleIn(0, true);
    });
    this.stopWatching = () => {
      this.stopWatching = null;
      stopFollowing();
      clearTimeout(timer);
    };
    act();
  }
}

/** Also when the element gets the focus that has it already, of which the page hears nothing. */
function followFocus(onFocus: () => void): Disposer {
  const focused = document.activeElement;
  const listening = new AbortController();
  window.addEventListener(
    "focusin",
    ({ target }) => {
      // As the keyboard arrives, the page tells of the element that had it before.
      if (target !== focused) onFocus();
    },
    { capture: true, signal: listening.signal },
  );
  if (!(focused instanceof HTMLElement) || focused === document.body)
    return () => listening.abort();
  focused.focus = (options) => {
    HTMLElement.prototype.focus.call(focused, options);
    onFocus();
  };
  return () => {
    listening.abort();
    // The one that all elements have comes to light again.
    Reflect.deleteProperty(focused, "focus");
  };
}
