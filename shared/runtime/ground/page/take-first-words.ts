// Who gets the words that were written before their place was there: a message, or wherever else the user was writing.

import { hasInteractivePanel } from "../overlay/overlay-client.ts";
import {
  catchFirstWords,
  findFirstWords,
  reserveFirstWords,
  type TakeWords,
} from "./first-words.ts";
import { textFields } from "./text-fields.ts";

/** Who has stopped writing for this long has seen that the page is another. */
const restMs = 500;

/** The words are for no message, and no message box takes the keyboard before this has ended. */
let leading: Promise<void> | null = null;

/** Ends the catching, and hands over what was written so far. */
export const takeFirstWords: TakeWords = (take) => {
  // A field that has come since then is for the box of a new conversation, and keeps the keyboard until that is there.
  if (leading && !findFirstWords()) leading.then(() => findFirstWords() || take(""));
  else reserveFirstWords()(take);
};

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

/**
 * Hands them to the next field of a place that takes the keyboard once it is there. What none has taken when the user rests
 * is typed again. Without a place all is for nobody until then. A place that was still to come may be given up meanwhile.
 */
export function leadFirstWords(
  findPlace: () => string | null,
  typeAgain: (text: string) => void,
  /** Stood in the place's search when the page went. */
  before = "",
) {
  const field = findFirstWords();
  if (!field) return;
  const take = reserveFirstWords();
  leading = new Promise((resolve) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const end = (next: Element | null) => {
      if (!leading) return;
      leading = null;
      clearTimeout(timer);
      const place = findPlace();
      const isForPlace = place !== null && (!next || next.closest(place) !== null);
      take((words) => {
        const text = (next?.matches("[data-search]") ? before : "") + withoutCommands(words);
        // Even no words at all would replace what is selected there.
        if (!text || !isForPlace) return;
        if (next?.matches(textFields)) insertOnFocus(next, text);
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
    field.addEventListener("blur", async ({ relatedTarget }) => {
      // A palette takes the keyboard just before it opens, and gives it back.
      if (!relatedTarget) await null;
      if (!hasInteractivePanel()) end(relatedTarget as Element | null);
    });
    awaitRest();
  });
}

function insertOnFocus(field: Element, text: string) {
  const insert = () => document.execCommand("insertText", false, text);
  field.addEventListener("focus", insert, { once: true });
}

/** Nobody has seen the words yet, so nothing in them may act in a shell: no Enter, and no control character of a pasted text. */
export function withoutCommands(words: string): string {
  return words.replace(/\s*\p{Cc}+\s*/gu, " ");
}
