import { type RefObject, useEffectEvent, useLayoutEffect } from "react";
import { isStrayLetter } from "#shared/runtime/ground/page/stray-letter.ts";
import { runtime } from "../../runtime.ts";

/** What has a field for letters that nothing else takes, each with what gives that the keyboard. */
const boxes = new Map<HTMLElement, () => void>();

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
