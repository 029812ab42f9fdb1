import type { TypedKey, TypedKeysBridge } from "../../../types/typed-keys.ts";
import { isFocusNowhere } from "../page/focus.ts";
import { isComposingKey } from "../shortcuts/shortcut-keys.ts";
import type { Disposer } from "../stores/disposers.ts";

/** Whoever had the keyboard sends what was kept there, be it nothing. A page that hangs does not. */
const longestArrivalMs = 1500;

/** What has opened here may have no focus. */
const longestWaitMs = 300;

const closingMs = 100;

export interface RelayedPage {
  /** Whether what is typed now is for this page. */
  isForHere(): boolean;
  /** Whether what has opened here has its focus already. */
  isReady(): boolean;
  /** The keyboard has gone to another page, or was taken by a press here. */
  onSettled?(): void;
  /** A key was typed here that is for whoever had the keyboard before. */
  onStray?(): void;
}

/**
 * Client and panels lie in two pages, and the keyboard takes a moment from one to the other. What is typed meanwhile
 * goes along with it, ahead of the next key.
 */
export class KeyRelay {
  /** From another page. They were typed before all that was kept back here. */
  private readonly arrived: TypedKey[] = [];
  private readonly kept: TypedKey[] = [];
  /** The page that had the keyboard last may still send what it has kept. */
  private isWaiting = false;
  /** The keyboard is with another page, which gives it back together with what was typed there last. */
  private isLent: boolean;
  /** What was typed elsewhere has come. Only the focus may still be on its way. */
  private isComplete = false;
  /** Nothing here takes the focus, so the keys go to the page as it is. */
  private isLeftAlone = false;
  private isReplaying = false;
  /** A kept key is on its way through the page. */
  private isTyping = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly bridge: TypedKeysBridge,
    private readonly page: RelayedPage,
  ) {
    this.isLent = !page.isForHere();
  }

  start(): Disposer {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    window.addEventListener("keydown", (event) => this.onKeyDown(event), options);
    window.addEventListener("blur", (event) => isOfWindow(event) && this.leave(), options);
    window.addEventListener("focus", (event) => isOfWindow(event) && this.arrive(), options);
    window.addEventListener("focusin", () => this.noteFocus(), options);
    // Whoever has pressed something here has taken the keyboard, and nothing comes with it.
    const onPress = () => {
      this.page.onSettled?.();
      this.stopWaiting();
    };
    window.addEventListener("pointerdown", onPress, options);
    const stopHearing = this.bridge.onArrival((keys) => {
      // Several pages may send them bit by bit.
      this.arrived.push(...keys);
      this.arrived.sort((key, other) => key.time - other.time);
      // They may come before the keyboard itself.
      this.isLent = false;
      this.isComplete = true;
      if (this.page.isReady()) this.stopWaiting();
      else this.waitAWhile();
    });
    return () => {
      listening.abort();
      stopHearing();
      clearTimeout(this.timer);
    };
  }

  /** What is typed after an Escape is not for the panel that this closes, in a moment. */
  expectClose() {
    if (this.page.isForHere()) this.waitAWhile(closingMs);
  }

  /** For when something has opened or closed here. */
  async replay() {
    if (this.isReplaying) return;
    this.isReplaying = true;
    while (this.hasKeys && this.mayType) {
      const key = (this.arrived.shift() ?? this.kept.shift()) as TypedKey;
      this.isTyping = true;
      typeHere(key);
      this.isTyping = false;
      // A field of React takes its next letter only once it has drawn the last.
      await null;
    }
    this.isReplaying = false;
  }

  private get hasKeys(): boolean {
    return this.arrived.length + this.kept.length > 0;
  }

  private get mayType(): boolean {
    const isReady = this.isLeftAlone || this.page.isReady();
    return !this.isWaiting && this.page.isForHere() && isReady;
  }

  private onKeyDown(event: KeyboardEvent) {
    const isBehindOthers = this.hasKeys && !this.isTyping;
    const isHeldBack = this.isWaiting || isBehindOthers || !this.page.isForHere();
    // An Escape that has just closed a panel is for nobody else.
    if (event.defaultPrevented || !isHeldBack || !isPlainKey(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { key, code, shiftKey, timeStamp } = event;
    // One that was kept before, and has just opened a panel with the key before it, stays ahead of the others.
    if (this.isTyping) this.arrived.unshift({ key, code, shiftKey, time: 0 });
    else this.kept.push({ key, code, shiftKey, time: performance.timeOrigin + timeStamp });
    if (!this.page.isForHere()) this.page.onStray?.();
  }

  private leave() {
    this.isLent = !this.page.isForHere();
    this.stopWaiting();
    this.bridge.send([...this.arrived.splice(0), ...this.kept.splice(0)]);
    this.page.onSettled?.();
  }

  private arrive() {
    if (!this.isLent) return;
    this.isLent = false;
    this.isComplete = false;
    this.waitAWhile(longestArrivalMs);
  }

  private waitAWhile(limitMs = longestWaitMs) {
    clearTimeout(this.timer);
    this.isLeftAlone = false;
    this.isWaiting = true;
    this.timer = setTimeout(() => {
      this.isLeftAlone = true;
      this.stopWaiting();
    }, limitMs);
  }

  private noteFocus() {
    if (this.isWaiting && this.isComplete && this.page.isReady()) this.stopWaiting();
    else void this.replay();
  }

  private stopWaiting() {
    clearTimeout(this.timer);
    this.isWaiting = false;
    void this.replay();
  }
}

/** Those of elements pass by the window too. */
function isOfWindow({ target, currentTarget }: Event): boolean {
  return target === currentTarget;
}

/** Chords act where they are pressed, and what is being composed can't be moved. */
function isPlainKey(event: KeyboardEvent): boolean {
  const { key, ctrlKey, altKey, metaKey } = event;
  if (isComposingKey(event)) return false;
  const isChord = (ctrlKey || altKey || metaKey) && !event.getModifierState("AltGraph");
  return !isChord && !/^(Shift|Control|Alt|AltGraph|Meta|CapsLock|Dead|F\d+)$/.test(key);
}

/**
 * Made-up keys reach the page's listeners, but the browser does nothing of its own for them. One that opens a panel
 * leaves the rest to that.
 */
function typeHere({ key, code, shiftKey }: TypedKey) {
  const target = document.activeElement ?? document.body;
  const event = new KeyboardEvent("keydown", {
    ...{ key, code, shiftKey },
    ...{ bubbles: true, cancelable: true, composed: true },
  });
  if (!target.dispatchEvent(event) || isFocusNowhere()) return;
  // Its listeners may have moved the focus.
  const focused = document.activeElement as HTMLElement;
  const isButton = focused.matches("button, [role=button], a");
  if (isButton && (key === "Enter" || key === " ")) focused.click();
  else if (key === "Enter" && focused instanceof HTMLInputElement) focused.form?.requestSubmit();
  else if (key === "Enter") document.execCommand("insertLineBreak");
  else if (key === "Backspace") document.execCommand("delete");
  else if ([...key].length === 1) document.execCommand("insertText", false, key);
}
