import { isComposingKey, writesSign } from "../shortcuts/shortcut-keys.ts";
import type { Disposer } from "../stores/disposers.ts";
import { dialogs } from "./stray-letter.ts";
import { textFields } from "./text-fields.ts";

/** What would take such a key for an answer. A list may be searched by letters. */
const answers = `${dialogs}, ${dialogs} button:not([role])`;

/** Who has stopped writing for this long has seen what came. */
const pauseMs = 500;

const modifiers = new Set(["Alt", "AltGraph", "Control", "Meta", "Shift"]);

let writtenAt = Number.NEGATIVE_INFINITY;
let writtenIn: Element | null = null;
let followers = 0;

/**
 * Has the page know when its user writes. A dialog may come in the middle of that: the next blank or Enter then belongs to
 * what is being written, and does not press the button that has the keyboard now.
 */
export function watchWriting(): Disposer {
  if (followers++ === 0) {
    window.addEventListener("keydown", onKeyDown, { capture: true });
    window.addEventListener("pointerdown", endWriting, { capture: true });
  }
  return () => {
    if (--followers > 0) return;
    window.removeEventListener("keydown", onKeyDown, { capture: true });
    window.removeEventListener("pointerdown", endWriting, { capture: true });
  };
}

const restMsLeft = () => writtenAt + pauseMs - performance.now();

export const isWriting = () => restMsLeft() > 0;

/** For a question that comes by itself: it would take the rest of the sentence. */
export async function untilWritingRests(): Promise<void> {
  while (isWriting()) await new Promise((resolve) => setTimeout(resolve, restMsLeft()));
}

function endWriting() {
  writtenAt = Number.NEGATIVE_INFINITY;
}

function onKeyDown(event: KeyboardEvent) {
  const { key, timeStamp, target } = event;
  const isInField = target instanceof Element && target.matches(textFields);
  const isErased = isInField && /^(Backspace|Delete)$/.test(key);
  // Who saves or selects all in between goes on at once.
  const isSign = writesSign(event) || isComposingKey(event);
  const isWritten = isErased || isSign || key === "s" || key === "a";
  const isAnswer = target instanceof Element && target.matches(answers);
  const isPress = isAnswer && (key === " " || key === "Enter");
  const dialog = target instanceof Element ? target.closest(dialogs) : null;
  // Who writes in a dialog has seen its buttons.
  const isInWriting = dialog !== writtenIn && timeStamp - writtenAt < pauseMs;
  // A key that is held down may have opened it.
  const isDropped = isPress && (isInWriting || event.repeat);
  if (isDropped) {
    event.preventDefault();
    event.stopPropagation();
  }
  // A modifier only begins the next key.
  if (isWritten && !isAnswer) writtenIn = dialog;
  if (isDropped || isWritten) writtenAt = timeStamp;
  else if (!modifiers.has(key)) endWriting();
}
