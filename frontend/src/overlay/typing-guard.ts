import { dialogs } from "#shared/runtime/ground/page/stray-letter.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** What would take such a key for an answer. A list may be searched by letters. */
const answers = `${dialogs}, ${dialogs} button:not([role])`;

/** Who has stopped writing for this long has seen what came. */
const pauseMs = 500;

/**
 * A dialog may come by itself while the user writes. The next blank or Enter then belongs to what is being written, and
 * must not press the button that has the keyboard now.
 */
export function installTypingGuard(): Disposer {
  let writtenAt = Number.NEGATIVE_INFINITY;
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, timeStamp, target } = event;
    const isWriting = timeStamp - writtenAt < pauseMs;
    const isLetter = key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
    const isAnswer = target instanceof Element && target.matches(answers);
    const isDropped = isWriting && isAnswer && (key === " " || key === "Enter");
    if (isDropped) {
      event.preventDefault();
      event.stopPropagation();
    }
    // Shift only makes the next letter a large one.
    if (isDropped || isLetter) writtenAt = timeStamp;
    else if (key !== "Shift") writtenAt = Number.NEGATIVE_INFINITY;
  };
  window.addEventListener("keydown", onKeyDown, { capture: true });
  return () => window.removeEventListener("keydown", onKeyDown, { capture: true });
}
