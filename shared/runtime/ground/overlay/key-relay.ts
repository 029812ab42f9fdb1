import type { TypedKeysBridge } from "../../../types/typed-keys.ts";
import { isInField } from "../page/writing-place.ts";
import { isAgain, isComposingKey } from "../shortcuts/shortcut-keys.ts";
import type { Disposer } from "../stores/disposers.ts";

/** What has opened here may have no focus. */
const longestWaitMs = 300;

const closingMs = 100;

/** A press that brings the keyboard comes right after it. What was typed before may not be for what is pressed. */
const pressMs = 10;

/** By then the display lets go by itself. */
const longestHoldMs = 1000;

/** Comes as a key when nothing is left that was typed elsewhere. */
const noneLeft = "\uE000";

/** Comes so after the last of several keys, which are one answer. */
const noneUnderWay = "\uE001";

export interface RelayedPage {
  /** Whether what is typed now is for this page. */
  isForHere(): boolean;
  /** Whether what has opened here has its focus already. */
  isReady(): boolean;
  /** Whether what was chosen here is still being done. What it opens, or gives the keyboard back to, gets the letters. */
  isBusy?(): boolean;
  /** Whether a chord can act here, though nobody knows yet whom the letters after it are for. */
  takesChords?(): boolean;
  /** The keyboard has gone to another page, or was taken by a press here. */
  onSettled?(): void;
  /** A key was typed here that is for whoever had the keyboard before. */
  onStray?(key: KeyboardEvent): void;
}

/**
 * Client and panels lie in two pages, and the keyboard takes a moment from one to the other. What is typed meanwhile goes
 * to the shell, which has it typed again in its turn.
 */
export class KeyRelay {
  private hasKeyboard = false;
  private isArriving = false;
  /** All that was typed before has come, and the next keys act at once. */
  private isOpen = true;
  /** Whether this page was ready when it asked; null while it does not wait for an answer. */
  private asked: boolean | null = null;
  /** Since this page has asked last. */
  private hasKept = false;
  /** Nothing here takes the focus, so the keys go to the page as it is. */
  private isLeftAlone = false;
  private isClosing = false;
  /** Something was chosen here, and its opener has not acted yet. */
  private isActing = false;
  /** What a press opens, and where it leads the keyboard, shows only with its click. */
  private isPressed = false;
  /** What is typed is for the field that the user has pressed, even if another press comes before the answer. */
  private isForField = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private next: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly bridge: TypedKeysBridge,
    private readonly page: RelayedPage,
  ) {}

  start(): Disposer {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    window.addEventListener("keydown", (event) => this.onKeyDown(event), options);
    window.addEventListener("keyup", (event) => this.onKeyUp(event), options);
    window.addEventListener("blur", (event) => isOfWindow(event) && this.leave(), options);
    window.addEventListener("focus", (event) => isOfWindow(event) && this.arrive(), options);
    window.addEventListener("focusin", () => this.replay(), options);
    window.addEventListener("pointerdown", (event) => this.onPress(event), options);
    for (const end of ["pointerup", "pointercancel"]) {
      // The click comes in the same turn.
      window.addEventListener(end, () => setTimeout(() => this.noteClicked()), options);
    }
    if (document.hasFocus()) this.arrive();
    // The document before this one can't tell it any more.
    else this.bridge.leave();
    return () => {
      listening.abort();
      clearTimeout(this.timer);
    };
  }

  /** What is typed after an Escape is not for the panel that this closes, in a moment. */
  expectClose(limitMs = closingMs) {
    if (!this.hasKeyboard || !this.page.isForHere()) return;
    this.isOpen = this.isForField = false;
    this.isClosing = true;
    this.wait(limitMs);
  }

  /** Nor is what is typed after a choice, until `noteOutcome` says that the panel stays or another has come. */
  expectOutcome() {
    this.expectClose(longestHoldMs);
    this.isActing = this.isClosing;
  }

  noteOutcome() {
    if (!this.isActing) return;
    this.isActing = this.isClosing = false;
    this.wait(longestWaitMs);
    this.replay();
  }

  /** For when something has opened or closed here. */
  replay() {
    if (!this.hasKeyboard || this.isOpen || this.isArriving) return;
    const { isReady } = this;
    if (this.asked === isReady || !(isReady || this.page.takesChords?.())) return;
    this.asked = isReady;
    this.hasKept = false;
    this.bridge.ask(isReady);
  }

  /** What it has asked for was a key of a view, which has acted here. */
  askAnew() {
    this.asked = null;
    this.replay();
  }

  /** What was typed for a page that does not come is for nobody. */
  drop() {
    this.hasKept = false;
    this.bridge.drop();
  }

  private get takesKeys(): boolean {
    return (this.isOpen || this.isForField) && this.page.isForHere();
  }

  private get isReady(): boolean {
    const { page, isLeftAlone, isClosing, isPressed } = this;
    const isWaiting = isClosing || isPressed || page.isBusy?.();
    return !isWaiting && page.isForHere() && (isLeftAlone || page.isReady());
  }

  private onPress({ target }: Event) {
    const isField = isInField(target);
    this.page.onSettled?.();
    this.bridge.press(isField);
    this.isForField = isField && !this.hasKept;
    this.isPressed = this.hasKeyboard;
  }

  private noteClicked() {
    this.isPressed = false;
    this.replay();
  }

  private onKeyDown(event: KeyboardEvent) {
    // An Escape that has just closed a panel is for nobody else.
    if (event.defaultPrevented || isComposingKey(event) || unkept.test(event.key)) return;
    const isTypedAgain = isAgain(event);
    // Letters come several at once, and the first of them may lead the keyboard away.
    if (isTypedAgain && (this.isReady || (isChord(event) && this.page.takesChords?.()))) {
      // It may lead the keyboard elsewhere, and the end of the answer with it.
      this.awaitNext(longestHoldMs);
      return;
    }
    if (!isTypedAgain && this.takesKeys) {
      if (event.location === KeyboardEvent.DOM_KEY_LOCATION_LEFT && !event.repeat) this.hold();
      return;
    }
    const isBusy = this.page.isBusy?.();
    if (!isTypedAgain && (this.isActing || isBusy)) {
      // What takes too long is given up, and nobody else gets what was typed for that.
      const isGivenUp = event.key === "Escape" || (isBusy && event.key === "Tab");
      if (isGivenUp) this.drop();
      // A second Enter is no more than the first.
      if (isGivenUp || (event.key === "Enter" && !this.hasKept)) return;
    }
    this.sendOn(event);
  }

  /** The key is for whoever gets the keyboard next. */
  sendOn(event: KeyboardEvent) {
    const isTypedAgain = isAgain(event);
    event.stopImmediatePropagation();
    event.preventDefault();
    this.isOpen = this.isForField = false;
    this.hasKept = true;
    if (isTypedAgain) this.asked = null;
    const { key, code, keyCode, shiftKey: shift, metaKey: meta } = event;
    const isSign = event.getModifierState("AltGraph");
    const held = { control: event.ctrlKey && !isSign, alt: event.altKey && !isSign, shift, meta };
    this.bridge.keep({ key, code, keyCode, ...held }, isTypedAgain);
    if (!this.page.isForHere()) this.page.onStray?.(event);
    this.replay();
  }

  private awaitNext(ms = 0) {
    clearTimeout(this.next);
    this.next = setTimeout(() => {
      this.next = undefined;
      this.asked = null;
      this.replay();
    }, ms);
  }

  private onKeyUp(event: KeyboardEvent) {
    if (event.key !== noneLeft && event.key !== noneUnderWay) return;
    event.stopImmediatePropagation();
    // What they do comes before the next.
    if (event.key === noneUnderWay) return void (this.next && this.awaitNext());
    // An answer that comes unasked tells of a page that hung, and left something after all.
    const isLate = this.asked === null;
    this.asked = null;
    this.isForField = false;
    this.isOpen = !isLate && !this.hasKept && this.isReady;
    if (this.isOpen) this.bridge.settle(true);
    this.replay();
  }

  /**
   * The display holds all keys after this chord. Whether it opens a panel shows once the page has drawn that, and a field
   * that is to be typed into may take longer.
   */
  private hold() {
    this.bridge.settle(false);
    const end = performance.now() + longestHoldMs;
    const letGo = () => {
      if (!this.hasKeyboard || !this.isOpen || !this.page.isForHere()) return;
      if (this.page.isReady() || performance.now() > end) this.bridge.settle(true);
      else requestAnimationFrame(letGo);
    };
    requestAnimationFrame(() => requestAnimationFrame(letGo));
  }

  private leave() {
    this.hasKeyboard = this.isPressed = this.isForField = this.hasKept = false;
    this.isOpen = true;
    this.asked = null;
    this.bridge.leave();
    this.page.onSettled?.();
  }

  private arrive() {
    this.hasKeyboard = true;
    this.isOpen = false;
    this.isArriving = true;
    this.wait(longestWaitMs);
    setTimeout(() => {
      this.isArriving = false;
      this.replay();
    }, pressMs);
  }

  private wait(ms: number) {
    clearTimeout(this.timer);
    this.isLeftAlone = false;
    this.timer = setTimeout(() => {
      this.isLeftAlone = true;
      this.isActing = this.isClosing = false;
      this.replay();
    }, ms);
  }
}

/** The program's own commands, such as to paste, have no name. */
const unkept = /^(|Shift|Control|Alt|AltGraph|Meta|CapsLock|Dead)$/;

function isChord(event: KeyboardEvent): boolean {
  const hasModifier = event.ctrlKey || event.altKey || event.metaKey;
  return hasModifier && !event.getModifierState("AltGraph");
}

/** Events of elements pass by the window too. */
function isOfWindow({ target, currentTarget }: Event): boolean {
  return target === currentTarget;
}
