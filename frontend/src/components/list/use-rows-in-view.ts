import { type RefObject, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";

/**
 * Which rows of a list, all of one height, are to be drawn: from `start` up to before `end`. The spare ones
 * on each side keep a quick scroll from meeting a gap. Low rows come `step` at a time, so that the list is not
 * drawn anew in each frame.
 */
export function useRowsInView(
  scroller: RefObject<HTMLElement | null>,
  rowHeight: number,
  spareRows = 8,
  step = 1,
) {
  const [first, setFirst] = useState(0);
  const [count, setCount] = useState(0);

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const measure = () => {
      setFirst(Math.floor(element.scrollTop / rowHeight / step) * step);
      setCount(Math.ceil(element.clientHeight / rowHeight) + step);
    };
    // In the frame of the scroll, since a dragged scrollbar leaps past all spare rows.
    const follow = () => flushSync(measure);
    const resizes = new ResizeObserver(measure);
    measure();
    resizes.observe(element);
    element.addEventListener("scroll", follow, { passive: true });
    return () => {
      resizes.disconnect();
      element.removeEventListener("scroll", follow);
    };
  }, [scroller, rowHeight, step]);

  return { start: Math.max(0, first - spareRows), end: first + count + spareRows };
}
