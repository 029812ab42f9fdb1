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

export function returnFocusTo({ element, caret }: FocusPlace) {
  if (!(element instanceof HTMLElement)) return;
  element.focus({ preventScroll: true });
  if (!caret || document.activeElement !== element) return;
  const selection = document.getSelection();
  selection?.removeAllRanges();
  selection?.addRange(caret);
}

/** Whether no element has the keyboard, as after the focused one was removed. */
export function isFocusNowhere(): boolean {
  return document.activeElement === null || document.activeElement === document.body;
}
