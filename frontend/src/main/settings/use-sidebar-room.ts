/*
 * Gives the sidebar's width if one side of the page can hold it, and null otherwise. The area and
 * the rows are both watched, so a change in either one's size measures again.
 */
import { type RefObject, useLayoutEffect, useState } from "react";
import { pageMetrics } from "./page-metrics.ts";

const { columnWidth, edge, sidebarGap, sidebarMargin, sidebarMinWidth } = pageMetrics;

/** How wide the sidebar stands beside the column, or null where there is no room for it. */
export function useSidebarRoom(
  area: RefObject<HTMLElement | null>,
  sizer: RefObject<HTMLElement | null>,
): number | null {
  const [width, setWidth] = useState<number | null>(null);
  useLayoutEffect(() => {
    const [page, rows] = [area.current, sizer.current];
    if (!page || !rows) return;
    const measure = () => {
      // Rounded up, since a cut fraction would leave the rows wider than the sidebar.
      const needed = Math.max(sidebarMinWidth, Math.ceil(rows.getBoundingClientRect().width));
      const column = Math.min(columnWidth, page.clientWidth - 2 * edge);
      const room = (page.clientWidth - column) / 2;
      setWidth(room >= needed + sidebarGap + sidebarMargin ? needed : null);
    };
    const sizes = new ResizeObserver(measure);
    sizes.observe(page);
    sizes.observe(rows);
    // Set within the layout effect, so the first paint already has the width.
    measure();
    return () => sizes.disconnect();
  }, [area, sizer]);
  return width;
}
