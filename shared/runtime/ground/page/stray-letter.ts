import { hasInteractivePanel } from "../overlay/overlay-client.ts";
import { writesSign } from "../shortcuts/shortcut-keys.ts";
import { isFocusNowhere } from "./focus.ts";
import { textFields } from "./text-fields.ts";
import { leadingKey } from "./type-into-dialog.ts";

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
  return isLetter(event) && isStray(event);
}

/** The same for a key, whatever it writes. */
export function isStray(event: KeyboardEvent): boolean {
  // A field that was just hidden has the focus until the next frame, and takes nothing any more.
  const target =
    event.target instanceof Element && event.target.checkVisibility() ? event.target : null;
  if (event.defaultPrevented || target?.closest(takesLetters)) return false;
  const isInPopover = target?.closest("[role=dialog]");
  // An open dialog keeps them also while nothing in it has the keyboard.
  return isInPopover != null || !(hasInteractivePanel() || document.querySelector(dialogs));
}

/**
 * A blank presses the focused button, or scrolls what is around it. The key of an accent is no letter: that comes with the one
 * after it, and would be lost if the focus moved in between.
 */
export function isLetter(event: KeyboardEvent, isBlankFree = isFocusNowhere()): boolean {
  if (event.code === leadingKey.code) return true;
  return writesSign(event) && !event.isComposing && (isBlankFree || event.key !== " ");
}
