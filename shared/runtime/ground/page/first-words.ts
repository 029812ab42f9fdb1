// A user who reloads the page writes on at once, before there is a message box. A field that nobody sees
// takes these words, as only a field has the browser's input methods, accents and corrections.

import { hasInteractivePanel } from "../overlay/overlay-client.ts";
import { isMacPlatform } from "../shortcuts/mac-platform.ts";
import { commandKey, isAgain } from "../shortcuts/shortcut-keys.ts";
import { safeSessionStorage } from "../storage/page-storage.ts";
import { textFields } from "./text-fields.ts";

const fieldId = "first-words";
const searchId = "first-search";
/** Keeps the words over another reload, as of a user who waits too long for the box. */
const storageKey = "tovane:first-words";
/** Who has stopped writing for this long has seen that the page is another. */
const restMs = 500;
/** The document's mark once it sees to the order of keys itself. */
const inOrder = "data-keys-in-order";
/** Its mark while an input method works on a word. */
const composing = "data-composing";

export function catchFirstWords(words = "") {
  const known = document.getElementById(fieldId);
  if (known) return known.focus();
  const field = addField(fieldId);
  field.value = words;
  field.addEventListener("input", () => safeSessionStorage.set(storageKey, field.value));
  field.addEventListener("compositionstart", () => field.setAttribute(composing, ""));
  field.addEventListener("compositionend", () => field.removeAttribute(composing));
  field.addEventListener("keydown", (event) => isPaletteKey(event) && catchFirstSearch(event));
  if (window.tovane) putInOrder(field);
  field.focus();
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

/** For a page that has just opened: what was written in the last one is still to be taken. */
export function catchMoreWords() {
  catchFirstWords(safeSessionStorage.get(storageKey) ?? "");
}

/** Catches what is written for a conversation that is being made. If that fails, the words are handed back. */
export async function catchWordsFor<Made>(
  making: Promise<Made>,
  takeBack: (words: string) => void,
): Promise<Made> {
  if (globalThis.document) catchFirstWords();
  try {
    return await making;
  } catch (error) {
    if (globalThis.document) takeFirstWords(takeBack);
    throw error;
  }
}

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
  const field = document.getElementById(searchId) as HTMLTextAreaElement | null;
  if (!field) return null;
  field.remove();
  document.getElementById(fieldId)?.focus();
  return field.value;
}

function isPaletteKey(event: KeyboardEvent): boolean {
  const isCommand = isMacPlatform() ? event.metaKey : event.ctrlKey;
  return isCommand && commandKey(event).toLowerCase() === "k";
}

function addField(id: string): HTMLTextAreaElement {
  const field = document.createElement("textarea");
  field.id = id;
  field.style.cssText = "position:fixed;opacity:0";
  field.ariaLabel = "Type ahead";
  document.body.append(field);
  return field;
}

/** For a page that opens without a user: what the last one wrote is for nobody else. */
export function forgetFirstWords() {
  safeSessionStorage.remove(storageKey);
}

/** For a page that opens in place of the message box, and has keys of its own. The words wait for the box. */
export function leaveFirstWords() {
  const field = document.getElementById(fieldId);
  // Hidden, it has no keyboard, and no screen reader comes upon it.
  if (field) field.hidden = true;
}

export type TakeWords = (take: (words: string, field?: Element) => void) => void;

/**
 * Ends the catching, and hands over what was written so far. An input method would lose its unfinished
 * word with the field, so this waits until that is written.
 */
export const takeFirstWords: TakeWords = (take) => {
  // A field that has come since then is for the box of a new conversation, and keeps the keyboard until that is there.
  if (leading && !findField()) leading.then(() => findField() || take(""));
  else reserveFirstWords()(take);
};

/** Keeps the words from all others, and goes on catching them until the answer is called. */
export function reserveFirstWords(): TakeWords {
  const field = findField();
  if (!field) return (take) => take("");
  field.id = "";
  // Who has left it may load the page anew from elsewhere, where they are not meant for.
  field.addEventListener("blur", forgetFirstWords);
  return (take) => {
    const end = () => {
      field.remove();
      take(field.value, field);
      forgetFirstWords();
    };
    if (field.hasAttribute(composing)) field.addEventListener("compositionend", end);
    else end();
  };
}

/** The words are for no message, and no message box takes the keyboard before this has ended. */
let leading: Promise<void> | null = null;

/**
 * Hands them to the next field of a place that takes the keyboard once it is there. What none has taken when the user rests
 * is typed again. Without a place all is for nobody until then. A place that was still to come may be given up meanwhile.
 */
export function leadFirstWords(findPlace: () => string | null, typeAgain: (text: string) => void) {
  const field = findField();
  if (!field) return;
  const take = reserveFirstWords();
  leading = new Promise((resolve) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const end = (next: EventTarget | null = null) => {
      if (!leading) return;
      leading = null;
      clearTimeout(timer);
      const place = findPlace();
      take((words) => {
        const isField = next instanceof Element && next.matches(textFields);
        const text = withoutCommands(words);
        const insert = () => document.execCommand("insertText", false, text);
        // Even no words at all would replace what is selected there.
        if (!words || !place || (next instanceof Element && !next.closest(place))) return;
        if (isField) next.addEventListener("focus", insert, { once: true });
        else typeAgain(text);
      });
      resolve();
    };
    const awaitRest = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        const place = findPlace();
        const isComing = place && !document.querySelector(place)?.hasChildNodes();
        if (hasInteractivePanel() || isComing) awaitRest();
        // Whoever has the keyboard by now has not got it from here.
        else end(document.activeElement === field ? null : document.body);
      }, restMs);
    };
    field.addEventListener("input", awaitRest);
    // A palette gives the keyboard back.
    field.addEventListener(
      "blur",
      ({ relatedTarget }) => hasInteractivePanel() || end(relatedTarget),
    );
    awaitRest();
  });
}

/** Nobody has seen the words yet, so nothing in them may act in a shell: no Enter, and no control character of a pasted text. */
export function withoutCommands(words: string): string {
  return words.replace(/\s*\p{Cc}+\s*/gu, " ");
}

function findField() {
  return document.getElementById(fieldId) as HTMLTextAreaElement | null;
}
