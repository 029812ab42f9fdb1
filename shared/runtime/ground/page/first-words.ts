// A user who reloads the page writes on at once, before there is a message box. A field that nobody sees
// takes these words, as only a field has the browser's input methods, accents and corrections. The document's own
// script begins with it, so this imports little. Who gets them, `take-first-words.ts` says.

import { isMacPlatform } from "../shortcuts/mac-platform.ts";
import { commandKey, isAgain } from "../shortcuts/shortcut-keys.ts";
import { safeSessionStorage } from "../storage/page-storage.ts";
import { hasOnlyFingers } from "./only-fingers.ts";

const fieldId = "first-words";
const searchId = "first-search";
/** Of both. */
const fieldName = "type-ahead";
/** Keeps the words over another reload, as of a user who waits too long for the box. */
const storageKey = "tovane:first-words";
/** The document's mark once it sees to the order of keys itself. */
const inOrder = "data-keys-in-order";
/** The field's mark while an input method works on a word. */
const composing = "data-composing";

// ---- catching

export function catchFirstWords(words = "") {
  // There a chat waits for a press. Until then nobody would see what the keyboard on the screen writes.
  if (hasOnlyFingers()) return;
  focusAgain(findFirstWords() ?? addWordsField(words));
}

/** For a place of its own, which gets nothing that was written for another before. Goes on with what it has already. */
export function catchWordsApart(before: TakeWords | null): TakeWords {
  const take = before?.field ? before : reserveFirstWords(addWordsField());
  if (take.field) focusAgain(take.field);
  return take;
}

function focusAgain(field: HTMLElement) {
  // A page with keys of its own may have opened since.
  field.hidden = false;
  field.focus();
}

function addWordsField(words = ""): HTMLTextAreaElement {
  const field = addField(fieldId);
  field.value = words;
  field.addEventListener("input", () => safeSessionStorage.set(storageKey, field.value));
  field.addEventListener("compositionstart", () => field.setAttribute(composing, ""));
  field.addEventListener("compositionend", () => field.removeAttribute(composing));
  field.addEventListener("keydown", (event) => isPaletteKey(event) && catchFirstSearch(event));
  if (window.tovane) putInOrder(field);
  document.addEventListener("mousedown", keepKeyboard);
  return field;
}

/**
 * A press on what has no use for the keyboard, such as the logo, would lose all that is written after it. Who presses in the
 * work area goes on there.
 */
function keepKeyboard(event: MouseEvent) {
  const isWriting = document.activeElement?.id === fieldId;
  const takesKeyboard =
    "a, button, iframe, input, textarea, [contenteditable], [tabindex], [data-region=tab]";
  const isTaken = event.target instanceof Element && event.target.closest(takesKeyboard);
  if (isWriting && !isTaken) event.preventDefault();
}

/** For a page that has just opened: what was written in the last one is still to be taken. */
export function catchMoreWords() {
  catchFirstWords(safeSessionStorage.get(storageKey) ?? "");
}

/** The desktop program types again what came before this document, and the user goes on meanwhile. */
function putInOrder(field: HTMLTextAreaElement) {
  let { length } = field.value;
  /** So many letters at the end were typed here. */
  let newer = 0;
  let isOlder = false;
  field.addEventListener("keydown", (event) => {
    const wasOlder = isOlder;
    isOlder = isAgain(event) && !document.documentElement.hasAttribute(inOrder);
    const caret = field.value.length - (isOlder ? newer : 0);
    if (isOlder || wasOlder) field.setSelectionRange(caret, caret);
  });
  field.addEventListener("input", () => {
    if (!isOlder) newer = Math.max(0, newer + field.value.length - length);
    length = field.value.length;
  });
}

/** From now on no older ones come after the user's. */
export function noteKeysInOrder() {
  document.documentElement.setAttribute(inOrder, "");
}

// ---- the end of it

export interface TakeWords {
  (take: (words: string, field?: Element) => void): void;
  /** Catches them. */
  field?: HTMLElement;
}

/**
 * Keeps the words from all others, and goes on catching them until the answer is called. An input method would lose its
 * unfinished word with the field, so that waits until it is written.
 */
export function reserveFirstWords(field = findFirstWords()): TakeWords {
  if (!field) return (take) => take("");
  field.id = "";
  // Who has left it may load the page anew from elsewhere, where they are not meant for.
  field.addEventListener("blur", forgetFirstWords);
  const takeWords: TakeWords = (take) => {
    const end = () => {
      field.remove();
      take(field.value, field);
      forgetFirstWords();
    };
    if (field.hasAttribute(composing)) field.addEventListener("compositionend", end);
    else end();
  };
  takeWords.field = field;
  return takeWords;
}

/** For a page that opens in place of the message box, and has keys of its own. The words wait for the box. */
export function leaveFirstWords() {
  const field = findFirstWords();
  // Hidden, it has no keyboard, and no screen reader comes upon it.
  if (field) field.hidden = true;
}

/** For a page that opens without a user: what the last one wrote is for nobody else. */
export function forgetFirstWords() {
  safeSessionStorage.remove(storageKey);
}

// ---- the same for the palette

/** The palette was asked for before there is one. What is typed from here on is for its field. */
function catchFirstSearch(event: KeyboardEvent) {
  // The browser has a search of its own on this key.
  event.preventDefault();
  const field = addField(searchId);
  field.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" && !isPaletteKey(event)) return;
    event.preventDefault();
    takeFirstSearch();
  });
  field.focus();
}

/** Ends the catching for the palette, and answers what is to be searched; null if nobody asked for it. */
export function takeFirstSearch(): string | null {
  const field = findField(searchId);
  if (!field) return null;
  field.remove();
  // Also if somebody has reserved its words since.
  document.getElementsByName(fieldName)[0]?.focus();
  return field.value;
}

function isPaletteKey(event: KeyboardEvent): boolean {
  const isCommand = isMacPlatform() ? event.metaKey : event.ctrlKey;
  return isCommand && commandKey(event).toLowerCase() === "k";
}

// ---- the fields

function addField(id: string): HTMLTextAreaElement {
  const field = document.createElement("textarea");
  field.id = id;
  field.name = fieldName;
  field.style.cssText = "position:fixed;opacity:0";
  field.ariaLabel = "Type ahead";
  document.body.append(field);
  return field;
}

/** Null once somebody has reserved the words. */
export const findFirstWords = () => findField(fieldId);

function findField(id: string) {
  return document.getElementById(id) as HTMLTextAreaElement | null;
}
