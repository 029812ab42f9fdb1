import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { PanelLayout } from "#shared/types/overlay.ts";

/** Close buttons stick out of their toasts at the top right. */
const closeButtonOverhang = 12;
/** How far the stack lies from the window's edges. */
export const stackMargin = 16;
/** Toasts move while they come and go. */
const followedFrames = 4;

/** Reports the room that the stack of toasts takes, whenever that changes. */
export function observeToastLayout(
  host: HTMLElement,
  onLayout: (layout: PanelLayout) => void,
): Disposer {
  let frame = 0;
  let lastReport = "";

  const measure = () => {
    const toasts = host.querySelectorAll("[data-sonner-toast]");
    const boxes = host.querySelectorAll("[data-sonner-toast], [data-close-button]");
    if (toasts.length === 0) return;
    const rects = Array.from(boxes, (box) => box.getBoundingClientRect());
    const left = Math.min(...rects.map((rect) => rect.left));
    const top = Math.min(...rects.map((rect) => rect.top)) - closeButtonOverhang;
    const right = Math.max(...rects.map((rect) => rect.right)) + closeButtonOverhang;
    const bottom = Math.max(...rects.map((rect) => rect.bottom));
    const width = Math.max(1, Math.ceil(right - left)) + stackMargin;
    const height = Math.max(1, Math.ceil(bottom - top)) + stackMargin;

    const report = `${toasts.length} ${width} ${height}`;
    if (report === lastReport) return;
    lastReport = report;
    onLayout({ x: 0, y: 0, width, height });
  };

  const follow = () => {
    cancelAnimationFrame(frame);
    let framesLeft = followedFrames;
    const next = () => {
      measure();
      if (framesLeft-- > 0) frame = requestAnimationFrame(next);
    };
    next();
  };

  const sizes = new ResizeObserver(follow);
  const changes = new MutationObserver(() => {
    for (const toast of host.querySelectorAll("[data-sonner-toast]")) sizes.observe(toast);
    follow();
  });
  changes.observe(host, {
    childList: true,
    subtree: true,
    attributeFilter: ["data-mounted", "data-visible", "data-expanded", "data-removed", "style"],
  });
  host.addEventListener("transitionend", follow);
  return () => {
    cancelAnimationFrame(frame);
    sizes.disconnect();
    changes.disconnect();
    host.removeEventListener("transitionend", follow);
  };
}
