/*
 * Reports an element's new place, at most once per frame, until the returned disposer is called.
 */
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { PanelRect } from "#shared/types/overlay.ts";
import { roundedRect } from "./rounded-rect.ts";

/** Tells where the element of an open panel is, when that was scrolled or the window resized. */
export function followAnchor(element: Element, onMove: (anchor: PanelRect) => void): Disposer {
  let frame = 0;
  const follow = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => onMove(roundedRect(element)));
  };
  const onScroll = ({ target }: Event) => {
    // Scrolling a box that does not hold the element is ignored.
    if (target instanceof Node && target.contains(element)) follow();
  };
  // Scroll events of inner boxes do not bubble, so the window hears them only while capturing.
  window.addEventListener("scroll", onScroll, { capture: true, passive: true });
  window.addEventListener("resize", follow);
  return () => {
    cancelAnimationFrame(frame);
    window.removeEventListener("scroll", onScroll, { capture: true });
    window.removeEventListener("resize", follow);
  };
}
