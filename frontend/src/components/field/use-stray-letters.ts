import { type RefObject, useEffectEvent, useLayoutEffect } from "react";
import { hasInteractivePanel } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { runtime } from "../../runtime.ts";
import { textFields } from "./text-fields.ts";

/** What has a field for letters that nothing else takes, each with what gives that the keyboard. */
const boxes = new Map<HTMLElement, () => void>();

/** What has keys of its own, also for letters. A dialog keeps them, a mere popover only for a field in it. */
const takesLetters = [
  textFields,
  "select, iframe, [data-web-page], [role=menu], [role=listbox], [role=dialog][data-tab-ring]",
  `[role=dialog]:has(${textFields})`,
].join(", ");

/** A letter that is typed while nothing takes letters, as after a press on a button, goes to the field of the box. */
export function useStrayLetters(
  box: RefObject<HTMLElement | null>,
  focusField: () => void,
  isWanted = true,
) {
  const focus = useEffectEvent(focusField);
  useLayoutEffect(() => {
    const element = box.current;
    if (!element || !isWanted) return;
    if (boxes.size === 0) window.addEventListener("keydown", takeStrayLetter);
    boxes.set(element, () => focus());
    return () => {
      boxes.delete(element);
      if (boxes.size === 0) window.removeEventListener("keydown", takeStrayLetter);
    };
  }, [box, isWanted]);
}

/** The browser puts the letter into whatever has the keyboard once this has ended. */
function takeStrayLetter(event: KeyboardEvent) {
  if (runtime.panes.chat.waitsForPress || !isStrayLetter(event)) return;
  const shown = [...boxes].filter(([box]) => !box.closest("[inert]") && box.checkVisibility());
  const isInActivePane = (box: HTMLElement) =>
    runtime.panes.isActivePaneTab(box.closest<HTMLElement>("[data-tab-id]")?.dataset.tabId ?? "");
  const [, focus] = shown.find(([box]) => isInActivePane(box)) ?? shown[0] ?? [];
  focus?.();
}

/** Whether nothing else has a use for the letter. */
export function isStrayLetter(event: KeyboardEvent): boolean {
  const target = event.target instanceof Element ? event.target : null;
  if (event.defaultPrevented || !isLetter(event) || target?.closest(takesLetters)) return false;
  const isInPopover = target?.closest("[role=dialog]");
  return isInPopover != null || !hasInteractivePanel();
}

/** A blank presses the focused button, or scrolls. "Dead" begins an accent. */
function isLetter(event: KeyboardEvent): boolean {
  const { key } = event;
  if (event.isComposing || event.metaKey) return false;
  // On some layouts the right Alt key types signs, and counts as both.
  if ((event.ctrlKey || event.altKey) && !event.getModifierState("AltGraph")) return false;
  return key === "Dead" || (key !== " " && [...key].length === 1);
}
