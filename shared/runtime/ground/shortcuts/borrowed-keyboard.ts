import type {} from "../../../types/shell-bridge.ts";
import type { KeyRelay } from "../overlay/key-relay.ts";
import { isFocusNowhere, isPagePlace } from "../page/focus.ts";
import { placeOfPage } from "../page/writing-place.ts";
import type { Disposer } from "../stores/disposers.ts";
import { isAgain, shortcutKeyFromEvent } from "./shortcut-keys.ts";
import { isReservedKey, isTabKey } from "./shortcut-tiers.ts";

/** So long the page may take to focus what a key has opened. */
const longestWaitMs = 300;

/** The shell sends each key that it has announced. It may be busy, but hardly for longer. */
const longestExpectMs = 5000;

/** A server may take its time. A key that is for the client waits no longer behind what was typed for its page. */
const longestLoadMs = 10_000;

/**
 * A key that was pressed in a native view brings the keyboard here, for whatever it opens. Until that has the focus, or
 * nothing has come, nobody knows whom the next letters are for.
 */
export class BorrowedKeyboard {
  /** Sends on what is typed here, until that is for this page again. */
  relay: Pick<KeyRelay, "drop" | "replay" | "sendOn"> | null = null;
  /** Whether a panel has opened that takes the keyboard, which it does once it is drawn. */
  isForPanel = () => false;
  /** The next letters are for a web page that is still on its way. */
  awaitsPage = false;
  private stopWatching: Disposer | null = null;
  /** A letter was to go to a view, and the keyboard has not left since. */
  private isRefused = false;

  /** False again once the keyboard is where it stays. */
  get isUndecided(): boolean {
    return this.stopWatching !== null;
  }

  /**
   * The keyboard may come before the key. Whatever takes the focus here meanwhile gets no letter, unless the user presses it.
   * Returns what ends that.
   */
  expect(limitMs = longestExpectMs) {
    // An earlier key may have opened nothing, and the keyboard be leaving yet.
    this.stopWatching?.();
    const options = { capture: true };
    const stop = this.waitForLeave(limitMs, () =>
      window.removeEventListener("pointerdown", end, options),
    );
    const end = () => this.stopWatching === stop && this.keep();
    window.addEventListener("pointerdown", end, options);
    return end;
  }

  /** While keys are held, what they open is still to come. */
  carryOut(act: () => void, { isHeld = false } = {}) {
    this.stopWatching?.();
    const end = performance.now() + longestExpectMs;
    const settle = (isTaken: boolean) => {
      this.stopWatching?.();
      if (!isTaken) this.waitForLeave();
      window.tovane?.focus?.settle(isTaken);
      if (isTaken) this.relay?.replay();
    };
    const giveUp = () => {
      const isComing = this.isForPanel() && document.hasFocus() && performance.now() < end;
      if (isComing) timer = setTimeout(giveUp, longestWaitMs);
      else settle(false);
    };
    let timer = isHeld ? undefined : setTimeout(giveUp, longestWaitMs);
    const stopFollowing = followFocus(() => {
      clearTimeout(timer);
      // What covers the view says so in the same turn, and then gives the keyboard back with it.
      timer = setTimeout(() => settle(true));
    });
    this.watchUntil(() => {
      stopFollowing();
      clearTimeout(timer);
    });
    act();
  }

  /**
   * The letter is for a view, to which `lead` gives the keyboard, as is all that follows. Answers false for one that has
   * come back from there.
   */
  giveBack(letter: KeyboardEvent, lead: () => Promise<boolean>): boolean {
    if (this.isRefused && isAgain(letter)) return false;
    this.isRefused = true;
    this.awaitLeave();
    this.relay?.sendOn(letter);
    lead().then(
      (isLed) => isLed || this.keep(),
      () => this.keep(),
    );
    return true;
  }

  /** The keyboard has left, or was taken by a press here. */
  noteSettled() {
    this.isRefused = false;
  }

  /** A menu has the keyboard, and gives it back before what is chosen there has opened. `noteChoice` has to follow. */
  awaitChoice() {
    this.stopWatching?.();
    this.watchUntil(() => {});
  }

  /** To be told before the choice is carried out. */
  noteChoice(isMade = true) {
    if (isMade) this.awaitLeave(longestWaitMs);
    else this.keep();
  }

  /** The keyboard is on its way to a view, unless the user presses something here, or a key opens it. Returns what ends that. */
  awaitLeave(limitMs = longestExpectMs, isForDialog = false) {
    this.stopWatching?.();
    const stop = this.waitForLeave(limitMs, () => {
      stopFollowing();
      window.removeEventListener("pointerdown", onPress, { capture: true });
      this.awaitsPage = false;
    });
    const end = () => this.stopWatching === stop && this.keep();
    const onPress = ({ target }: Event) => {
      const place = this.awaitsPage && placeOfPage(target);
      const isAwaited = place && (isFocusNowhere() || place.contains(document.activeElement));
      // Whoever awaits a dialog knows which press leads elsewhere.
      if (!isAwaited && !isForDialog) end();
    };
    const stopFollowing = followFocus(() => (isForDialog && !isInDialog()) || end());
    window.addEventListener("pointerdown", onPress, { capture: true });
    return end;
  }

  /** The user has opened a web page. What is typed from now on is for that alone, and for nobody if it doesn't come. */
  awaitPage(limitMs = longestLoadMs, isDialog = false) {
    const end = this.awaitLeave(limitMs, isDialog);
    this.awaitsPage = true;
    return end;
  }

  /** The same for a dialog, which may lie in this page. */
  awaitDialog() {
    return this.awaitPage(longestLoadMs, true);
  }

  /** It doesn't come. */
  noteMissingPage() {
    if (this.awaitsPage) this.keep();
  }

  /** One of the program's own chords acts at once: who presses it waits no longer for the page. */
  noteStray(event: KeyboardEvent) {
    const key = shortcutKeyFromEvent(event);
    if (!this.awaitsPage || !(isReservedKey(key) || isTabKey(key))) return;
    if (!/\+r$/.test(key)) return this.keep();
    // That has the page come anew.
    this.relay?.drop();
    this.awaitPage();
  }

  /** What has been typed is for this page after all, or for the dialog that was awaited and has opened here. */
  private keep() {
    const isForNobody = this.awaitsPage && !isInDialog();
    this.stopWatching?.();
    if (isForNobody) this.relay?.drop();
    this.relay?.replay();
  }

  /** What is typed until then goes along. */
  private waitForLeave(limitMs = longestWaitMs, onEnd?: Disposer): Disposer {
    const timer = setTimeout(() => this.keep(), limitMs);
    const onBlur = ({ target, currentTarget }: Event) => {
      // Whoever sends the keys on hears of it first.
      if (target === currentTarget) setTimeout(() => this.stopWatching === stop && stop());
    };
    window.addEventListener("blur", onBlur);
    const stop = this.watchUntil(() => {
      clearTimeout(timer);
      window.removeEventListener("blur", onBlur);
      onEnd?.();
    });
    return stop;
  }

  private watchUntil(end: Disposer): Disposer {
    const stop = () => {
      this.stopWatching = null;
      end();
    };
    this.stopWatching = stop;
    return stop;
  }
}

const isInDialog = () => document.activeElement?.closest("[role=dialog]") != null;

/** Also when the element gets the focus that has it already, of which the page hears nothing. */
function followFocus(onFocus: () => void): Disposer {
  const focused = document.activeElement;
  const listening = new AbortController();
  window.addEventListener(
    "focusin",
    ({ target }) => {
      // As the keyboard arrives, the page tells of the element that had it before.
      if (target !== focused && !isPagePlace(target)) onFocus();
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
    // The method that all elements have comes to light again.
    Reflect.deleteProperty(focused, "focus");
  };
}
