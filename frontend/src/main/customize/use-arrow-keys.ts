import { type RefObject, useEffect } from "react";
import { stepByArrow } from "../keyboard/arrow-keys.ts";

/** Has the arrow keys lead from control to control, where Tab does something else. */
export function useArrowKeys(pageRef: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const page = pageRef.current;
      const target = event.target as Element;
      if (page && (page.contains(target) || target === document.body)) stepByArrow(event, page);
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [pageRef]);
}
