import type { Disposer } from "#shared/runtime/disposers.ts";
import type { PanelRect } from "#shared/types/overlay.ts";
import { roundedRect } from "./rounded-rect.ts";

/** Tells where the element of an open panel is, whenever something around it has been scrolled. */
export function followAnchor(element: Element, onMove: (anchor: PanelRect) => void): Disposer {
  let frame = 0;
  const onScroll = ({ target }: Event) => {
    if (!(target instanceof Node && target.contains(element))) return;
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => onMove(roundedRect(element)));
  };
  window.addEventListener("scroll", onScroll, { capture: true, passive: true });
  return () => {
    cancelAnimationFrame(frame);
    window.removeEventListener("scroll", onScroll, { capture: true });
  };
}
