import type { AppRuntime } from "../../app-runtime.ts";
import { typeIntoDialog } from "./type-into-dialog.ts";

/** Nobody waits for longer. What was typed for it is for nobody then. */
const longestMs = 10_000;

/**
 * For a command that opens a dialog once its code or data has come: what is typed from now on is for that, and not for the
 * message behind it. Without an answer there is none.
 */
export async function awaitDialog<Answer>(
  { shortcut }: Pick<AppRuntime, "shortcut">,
  opening: Promise<Answer>,
): Promise<Answer> {
  const { borrowedKeyboard } = shortcut;
  // Panels with a page of their own get the keys along with the keyboard.
  if (borrowedKeyboard.relay) borrowedKeyboard.awaitDialog();
  const giveUp = borrowedKeyboard.relay ? () => borrowedKeyboard.noteMissingPage() : typeAhead();
  const answer = await opening;
  if (!answer) giveUp();
  return answer;
}

function typeAhead() {
  const listening = new AbortController();
  const { signal } = listening;
  const giveUp = () => listening.abort();
  if (!globalThis.document) return giveUp;
  setTimeout(giveUp, longestMs);
  // Whoever goes on elsewhere does not wait any more.
  const onKeyDown = ({ ctrlKey, key, metaKey }: KeyboardEvent) => {
    if (ctrlKey || metaKey || key === "Escape") giveUp();
  };
  window.addEventListener("keydown", onKeyDown, { capture: true, signal });
  window.addEventListener("pointerdown", giveUp, { capture: true, signal });
  typeIntoDialog(() => !signal.aborted);
  return giveUp;
}
