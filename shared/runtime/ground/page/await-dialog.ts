import type { AppRuntime } from "../../app-runtime.ts";
import { shortcutKeyFromEvent } from "../shortcuts/shortcut-keys.ts";
import { isReservedKey, isTabKey } from "../shortcuts/shortcut-tiers.ts";
import type { Disposer } from "../stores/disposers.ts";
import { typeIntoDialog } from "./type-into-dialog.ts";
import { untilWritingRests } from "./writing-pause.ts";
import { buttons, isInField } from "./writing-place.ts";

/** Nobody waits for longer. */
const longestMs = 10_000;

const doubleClickMs = 500;

/** Where a press leads elsewhere, besides fields. On an empty place nobody goes on. */
const places = `${buttons}, [data-region=tab], [role=treeitem]`;

/**
 * For a command that opens a dialog once its code or data has come: what is typed from now on is for that, and not for the
 * message behind it. When none opens, it is for where the user is after all. Who goes on elsewhere gets none: it would take
 * the rest of the sentence.
 */
export async function awaitDialog<Answer>(
  { shortcut: { borrowedKeyboard } }: Pick<AppRuntime, "shortcut">,
  fetching: Promise<Answer | null>,
  /** Answers false when it opens none. */
  open: (answer: Answer) => unknown,
): Promise<void> {
  // Panels with a page of their own get the keys along with the keyboard.
  const giveUp: ReturnType<typeof typeIntoDialog> = borrowedKeyboard.relay
    ? borrowedKeyboard.awaitDialog()
    : typeIntoDialog();
  let isWanted = true;
  const stopListening = whileWaiting(() => {
    isWanted = false;
    giveUp(true);
  });
  let isLate = false;
  const limit = new Promise((resolve) => setTimeout(resolve, longestMs)).then(() => {
    isLate = true;
    // Its view may have code of its own, which doesn't come.
    giveUp();
  });
  let isOpen = false;
  try {
    const answer = await fetching;
    if (isLate) await untilWritingRests();
    isOpen = isWanted && answer !== null && open(answer) !== false;
  } finally {
    if (!isOpen) giveUp();
    void limit.then(stopListening);
  }
}

/** Hears of what leads the user elsewhere. */
function whileWaiting(leave: () => void): Disposer {
  const listening = new AbortController();
  const { signal } = listening;
  const chosenAt = performance.now();
  const leadsElsewhere = ({ target, timeStamp }: Event) => {
    // The second press of a double click was meant for what the first has chosen.
    const isOther = timeStamp - chosenAt > doubleClickMs;
    return isInField(target) || (isOther && (target as Element).closest?.(places));
  };
  const onPress = (event: Event) => {
    const key = event instanceof KeyboardEvent && shortcutKeyFromEvent(event);
    const isChord = key && (key === "escape" || isReservedKey(key) || isTabKey(key));
    if (isChord || (!key && leadsElsewhere(event))) leave();
  };
  // On the desktop the `keydown` of an Escape waits for the dialog.
  for (const press of ["pointerdown", "keydown", "keyup"]) {
    window.addEventListener(press, onPress, { capture: true, signal });
  }
  const stopViews = window.tovane?.focus?.onView(({ isComing }) => isComing || leave());
  return () => {
    listening.abort();
    stopViews?.();
  };
}
