/*
 * Turns key presses in the address field into steps on the tab's suggestions and its inline
 * completion. `actOnAddressKey` chooses by key and modifiers, and its answer tells the caller
 * whether to prevent the browser's default, so a key refused here still edits the text or moves
 * the caret.
 */
import type { KeyboardEvent } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";

/** Answers false for a key that the field has no use for of its own. */
export function actOnAddressKey(event: KeyboardEvent<HTMLInputElement>, tab: BrowserTab): boolean {
  const { altKey, ctrlKey, currentTarget: field, key, metaKey, shiftKey } = event;
  // While an input method is composing, Enter and the arrows belong to it and not to the list.
  if (isComposingKey(event.nativeEvent)) return false;
  const isPlain = !altKey && !ctrlKey && !metaKey;
  switch (key) {
    case "Enter":
      // Not awaited, because the caller needs the answer during the event to prevent the default.
      void tab.openSuggestion();
      return true;
    case "Escape":
      tab.resetSuggestionIndex();
      return true;
    case "ArrowDown":
    case "ArrowUp":
      return isPlain && !shiftKey && stepSuggestion(tab, key === "ArrowUp");
    // Without suggestions this answers false, and Tab moves the focus on as usual.
    case "Tab":
      return isPlain && stepSuggestion(tab, shiftKey);
    case "ArrowRight":
      return isPlain && !shiftKey && isCaretAtEnd(field) && acceptCompletion(tab, field);
    // The tab decides whether the key is used up; if it answers false, the browser deletes as
    // usual.
    case "Backspace":
      return isCaretAtEnd(field) && tab.handleInlineGhostBackspace();
    default:
      return false;
  }
}

export function hasSelection({ selectionStart, selectionEnd }: HTMLInputElement): boolean {
  return selectionStart !== selectionEnd;
}

export function setCaretToEnd(field: HTMLInputElement) {
  field.setSelectionRange(field.value.length, field.value.length);
}

/**
 * The start of a selection is enough: in "abc" a caret at 3 passes, while a selection from 1 to 3
 * fails.
 */
function isCaretAtEnd({ selectionStart, value }: HTMLInputElement): boolean {
  return selectionStart === value.length;
}

function stepSuggestion(tab: BrowserTab, isBack: boolean): boolean {
  if (!tab.hasOmniboxSuggestions) return false;
  tab.moveSuggestion(isBack ? -1 : 1);
  return true;
}

function acceptCompletion(tab: BrowserTab, field: HTMLInputElement): boolean {
  if (!tab.inlineGhostParts || !tab.acceptInlineCompletion()) return false;
  // Reads the length from the field, so it has to follow the tab's taking of the completion.
  setCaretToEnd(field);
  return true;
}
