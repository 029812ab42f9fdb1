import { type RefObject, useLayoutEffect, useRef } from "react";
import type { DriveSelection } from "#shared/runtime/files/drive/selection/drive-selection.ts";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { runtime } from "../runtime.ts";
import { type HeldRow, steadyScrollTop } from "./steady-scroll.ts";

/**
 * Keeps what is in view in its place while rows come and go, or while the list is hidden. Answers what has the next
 * change keep another row there.
 */
export function useSteadyScroll(
  scroller: RefObject<HTMLElement | null>,
  selection: DriveSelection,
  rows: readonly DriveFlatRow[],
  rowHeight: number,
) {
  const drawn = useRef(rows);
  // As of the last frame: the browser corrects it as soon as there are fewer rows.
  const scrollTop = useRef(0);
  const held = useRef<HeldRow>(undefined);

  useLayoutEffect(() => {
    const element = scroller.current;
    const note = () => {
      scrollTop.current = element?.scrollTop ?? 0;
    };
    element?.addEventListener("scroll", note, { passive: true });
    return () => element?.removeEventListener("scroll", note);
  }, [scroller]);

  useLayoutEffect(() => {
    const element = scroller.current;
    const { leftView } = selection;
    const spaceId = runtime.space.currentSpaceId;
    if (element && leftView?.spaceId === spaceId) {
      const count = Math.ceil(element.clientHeight / rowHeight);
      element.scrollTop = steadyScrollTop({ ...leftView, count }, drawn.current);
      scrollTop.current = element.scrollTop;
    }
    return () => {
      const view = { rows: drawn.current, scrollTop: scrollTop.current, rowHeight };
      selection.leftView = { ...view, spaceId };
    };
  }, [scroller, selection, rowHeight]);

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element || rows === drawn.current) return;
    const count = Math.ceil(element.clientHeight / rowHeight);
    const before = { rows: drawn.current, scrollTop: scrollTop.current, count, rowHeight };
    const top = steadyScrollTop(before, rows, held.current);
    drawn.current = rows;
    held.current = undefined;
    if (top === scrollTop.current) return;
    element.scrollTop = top;
    scrollTop.current = element.scrollTop;
  }, [scroller, rows, rowHeight]);

  return (index: number) => {
    const row = drawn.current[index];
    if (!row) return;
    // An open folder may be stuck below those that it lies in.
    const at = Math.max(index * rowHeight - scrollTop.current, row.depth * rowHeight);
    held.current = { key: row.key, at };
  };
}
