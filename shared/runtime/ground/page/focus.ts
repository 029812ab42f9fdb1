import type { Disposer } from "../stores/disposers.ts";

/** Who has the keyboard, with the caret of a text: the browser forgets that once a field has one. */
export interface FocusPlace {
  element: Element | null;
  caret: Range | null;
}

/** To be taken before the focus moves, or as it goes. */
export function focusPlace(element: Element | null = document.activeElement): FocusPlace {
  const selection = document.getSelection();
  // Fields keep a caret of their own.
  const hasCaret = element instanceof HTMLElement && element.isContentEditable;
  return {
    element,
    caret: hasCaret && selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null,
  };
}

/** What gives the focus to whatever has taken the place of an element that had it once. */
const successors = new WeakMap<Element, () => void>();

/** For an element that goes while the focus is away, in a menu for one, and may be returned to it. */
export function passFocusOn(element: Element, focusSuccessor: () => void) {
  successors.set(element, focusSuccessor);
}

export function returnFocusTo({ element, caret }: FocusPlace) {
  const focusSuccessor = element && !element.isConnected && successors.get(element);
  if (focusSuccessor) {
    // The last rows of a list that has gone as a whole name each other.
    successors.delete(element);
    focusSuccessor();
    successors.set(element, focusSuccessor);
    return;
  }
  if (!(element instanceof HTMLElement)) return;
  element.focus({ preventScroll: true });
  if (!caret || document.activeElement !== element) return;
  const selection = document.getSelection();
  selection?.removeAllRanges();
  selection?.addRange(caret);
}

/** Whether no element has the keyboard, as after the focused one was removed. One that was hidden loses it only with the next frame. */
export function isFocusNowhere(): boolean {
  const { activeElement, body } = document;
  return activeElement === null || activeElement === body || !activeElement.checkVisibility();
}

/** It has the focus while its web page or app does not have the keyboard yet. */
export function isPagePlace(target: EventTarget | null): boolean {
  return target instanceof Element && target.matches("[data-page-place]");
}

/** An element stays the active one of its page while the user types in another. */
export function hasKeyboard(element: Element | null): boolean {
  return document.hasFocus() && document.activeElement === element;
}

/** Lets the keys of the page act again, and whoever waits for that take the keyboard. */
export function leaveFocus() {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement) activeElement.blur();
}

/** For a text or a part of the page, and for as long as that has the keyboard: a click there takes it from nobody. */
export function lendFocus(element: HTMLElement) {
  element.tabIndex = -1;
  element.addEventListener("blur", () => element.removeAttribute("tabindex"), { once: true });
  element.focus();
}

/**
 * Gives the keyboard to what has just opened, at once: on a busy machine the next frame comes after the
 * first keys. That frame looks again, as it may not have been shown yet, or whatever opened it may have
 * given the keyboard back to where it was. If it is nowhere by then, the user has left with Escape; who has
 * gone on by Tab stays there.
 */
export function takeKeyboard(focus: () => void): Disposer {
  const before = document.activeElement;
  const { selectionStart, selectionEnd } = (before ?? {}) as Partial<HTMLInputElement>;
  focus();
  const taken = document.activeElement;
  // A dialog below may have taken it back at first, and selected its field: the next letter there would replace all.
  if (taken === before && selectionEnd != null) {
    (before as HTMLInputElement).setSelectionRange(selectionStart ?? null, selectionEnd);
  }
  const listening = new AbortController();
  const frame = requestAnimationFrame(() => {
    listening.abort();
    const isTakenBack = document.activeElement !== taken && !isFocusNowhere();
    if (taken === before || isTakenBack) focus();
  });
  const stop = () => {
    cancelAnimationFrame(frame);
    listening.abort();
  };
  const options = { capture: true, signal: listening.signal };
  window.addEventListener("keydown", ({ key }) => key === "Tab" && stop(), options);
  return stop;
}

/** The answer ends the watch, and says whether the user has gone on to something else since and may be writing there. */
export function watchForOtherWork(): () => boolean {
  const listening = new AbortController();
  let hasPressed = false;
  const notePress = () => {
    hasPressed = true;
  };
  for (const press of ["keydown", "pointerdown"]) {
    window.addEventListener(press, notePress, { capture: true, signal: listening.signal });
  }
  return () => {
    listening.abort();
    // What is pressed in a frame stays there.
    return hasPressed || document.activeElement instanceof HTMLIFrameElement;
  };
}
