import { hasInteractivePanel } from "../overlay/overlay-client.ts";
import { isFocusNowhere } from "./focus.ts";
import { textFields } from "./text-fields.ts";

/** Selects them, and no popover. */
export const dialogs = "[role=dialog][data-tab-ring]";

/** What has keys of its own, also for letters. A dialog keeps them, a mere popover only for a field in it. */
const takesLetters = [
  textFields,
  "select, iframe, [data-web-page], [role=menu], [role=listbox]",
  dialogs,
  `[role=dialog]:has(${textFields})`,
].join(", ");

/** Whether nothing else has a use for the letter. */
export function isStrayLetter(event: KeyboardEvent): boolean {
  // A field that was just hidden has the focus until the next frame, and takes nothing any more.
  const target =
    event.target instanceof Element && event.target.checkVisibility() ? event.target : null;
  if (event.defaultPrevented || !isLetter(event) || target?.closest(takesLetters)) return false;
  const isInPopover = target?.closest("[role=dialog]");
  // An open dialog keeps them also while nothing in it has the keyboard.
  return isInPopover != null || !(hasInteractivePanel() || document.querySelector(dialogs));
}

/** A blank presses the focused button, or scrolls what is around it. "Dead" begins an accent. */
export function isLetter(event: KeyboardEvent, isBlankFree = isFocusNowhere()): boolean {
  const { key } = event;
  if (event.isComposing || event.metaKey) return false;
  // On some layouts the right Alt key types signs, and counts as both.
  if ((event.ctrlKey || event.altKey) && !event.getModifierState("AltGraph")) return false;
  if (key === " ") return isBlankFree;
  return key === "Dead" || [...key].length === 1;
}
