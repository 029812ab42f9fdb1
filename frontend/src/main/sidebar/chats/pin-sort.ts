import type { PointerEvent as ReactPointerEvent } from "react";
import { runtime } from "../../../runtime.ts";
import { rowHeight } from "../two-line-row.ts";

/** Less than this is a click. */
const dragAfterPx = 8;

/**
 * Lets the pinned row that is pressed be dragged among the other pinned ones. It moves the elements
 * itself, so that no view is drawn before the drop.
 */
export function startPinSort(press: ReactPointerEvent<HTMLElement>) {
  const { currentTarget: row, clientY: startY } = press;
  const list = row.parentElement;
  // A finger scrolls the list.
  if (!list || press.button !== 0 || press.pointerType === "touch") return;
  const rows = [...list.querySelectorAll<HTMLElement>("[data-pin-id]")];
  const from = rows.indexOf(row);
  const pressed = new AbortController();
  let to: number | null = null;

  const move = ({ clientY, pointerId }: PointerEvent) => {
    if (to === null && Math.abs(clientY - startY) < dragAfterPx) return;
    // The click that follows then goes to the list, not to the row.
    list.setPointerCapture(pointerId);
    list.dataset.sorting = row.dataset.dragged = "";
    const place = Math.max(0, Math.min(rows.length - 1, from + (clientY - startY) / rowHeight));
    to = Math.round(place);
    for (const [index, each] of rows.entries()) {
      const shift = each === row ? place - from : roomMadeBy(index, from, to);
      each.style.translate = `0 ${shift * rowHeight}px`;
    }
  };

  const end = ({ type }: PointerEvent) => {
    pressed.abort();
    delete list.dataset.sorting;
    delete row.dataset.dragged;
    for (const { style } of rows) style.translate = "";
    if (type !== "pointerup" || to === null) return;
    runtime.panes.sidebarPins.reorder(row.dataset.pinId ?? "", rows[to]?.dataset.pinId ?? "");
  };

  const { signal } = pressed;
  document.addEventListener("pointermove", move, { signal });
  document.addEventListener("pointerup", end, { signal });
  document.addEventListener("pointercancel", end, { signal });
}

/** By how many rows the one at an index steps aside. */
function roomMadeBy(index: number, from: number, to: number): number {
  if (index > from && index <= to) return -1;
  return index < from && index >= to ? 1 : 0;
}
