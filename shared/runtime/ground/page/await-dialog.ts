import type { AppRuntime } from "../../app-runtime.ts";
import { typeIntoDialog } from "./type-into-dialog.ts";

/** Nobody waits for longer. */
const longestMs = 10_000;

/**
 * For a command that opens a dialog once its code or data has come: what is typed from now on is for that, and not for the
 * message behind it. When none opens, it is for where the user is after all.
 */
export async function awaitDialog<Answer>(
  { shortcut }: Pick<AppRuntime, "shortcut">,
  fetching: Promise<Answer | null>,
  /** Answers false when it opens none. */
  open: (answer: Answer) => unknown,
): Promise<void> {
  const giveUp = typeAhead(shortcut);
  let isOpen = false;
  try {
    const answer = await fetching;
    isOpen = answer !== null && open(answer) !== false;
  } finally {
    if (!isOpen) giveUp();
  }
}

function typeAhead({ borrowedKeyboard }: AppRuntime["shortcut"]) {
  if (borrowedKeyboard.relay) {
    // Panels with a page of their own get the keys along with the keyboard.
    borrowedKeyboard.awaitDialog();
    return () => borrowedKeyboard.noteMissingPage();
  }
  if (!globalThis.document) return () => {};
  const giveBack = typeIntoDialog();
  // Its view may have code of its own, which doesn't come.
  setTimeout(giveBack, longestMs);
  return giveBack;
}
