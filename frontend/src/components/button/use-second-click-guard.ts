import { type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLooks } from "../use-looks.ts";

const doubleClickMs = 500;

/** Who clicks twice, however slowly, means what stood there before. Nor has anybody read by then what has just come. */
export const unreadMs = 1000;

/**
 * A question that comes under the pointer takes no second click of a double one: that was meant for what stood there
 * before. Answers the handler for `onClickCapture` around its buttons.
 */
export function useSecondClickGuard(question?: unknown) {
  const shownAt = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another question counts anew.
  useLayoutEffect(() => {
    shownAt.current = performance.now();
  }, [question]);
  return (event: MouseEvent) => {
    if (event.detail < 2 || event.timeStamp - shownAt.current > doubleClickMs) return;
    event.preventDefault();
    event.stopPropagation();
  };
}

/**
 * For the buttons of what others ask, each of which is drawn anew: they take nothing until it may have been read. Who still
 * clicks on something else has not: with each number of `presses` it begins anew, and when the page comes into view.
 */
export function useIsUnread(presses = 0): boolean {
  const [readAfter, setReadAfter] = useState(-1);
  const moment = presses + useLooks();
  useEffect(() => {
    const timer = setTimeout(() => setReadAfter(moment), unreadMs);
    return () => clearTimeout(timer);
  }, [moment]);
  return readAfter !== moment;
}
