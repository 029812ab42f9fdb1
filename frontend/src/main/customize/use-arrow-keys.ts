import { type RefObject, useEffect } from "react";
import { leaveFocus } from "#shared/runtime/ground/page/focus.ts";
import { stepByArrow } from "../keyboard/arrow-keys.ts";

/** Has a use for the arrow keys itself, wherever it stands. */
const ownArrows = "[data-arrow-list], [role=dialog], [role=menu], [data-region=message]";

/** Has the arrow keys lead from control to control, where Tab does something else. */
export function useArrowKeys(pageRef: RefObject<HTMLElement | null>) {
  useEffect(() => {
    // The row of the sidebar that has opened the page would keep them.
    if (document.activeElement?.closest("[data-arrow-list]")) leaveFocus();
    const onKeyDown = (event: KeyboardEvent) => {
      const page = pageRef.current;
      const target = event.target as Element;
      // A menu gives the keyboard back to its button, from where the page was opened.
      if (page && (page.contains(target) || !target.closest(ownArrows))) stepByArrow(event, page);
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [pageRef]);
}
