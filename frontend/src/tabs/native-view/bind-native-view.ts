import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { PanelRect } from "#shared/types/overlay.ts";

/** A view that lies above this page. What it is told again is no work. */
export interface NativeViewHost {
  setBounds(bounds: PanelRect): void;
  setVisible(isVisible: boolean): void;
}

/** What moves without being sized anew, such as a pane beside a sidebar that slides in, tells of that. */
const layoutSyncEvent = "tovane:webcontents-layout-sync";

/** So long a change may take to begin, and a pane to stand still in the middle of it. */
const settleFrames = 15;

const shapingAttributes = ["class", "style", "hidden", "inert", "aria-hidden"];

/** Keeps a native view where an element of the page is, and out of sight while that is. */
export function bindNativeView(element: HTMLElement, host: NativeViewHost): Disposer {
  const ancestors = ancestorsOf(element);
  const clips = ancestors.filter((ancestor) => getComputedStyle(ancestor).overflow !== "visible");
  let place = "";
  let stillFrames = 0;
  let frame = 0;

  const sync = () => {
    const isVisible = element.checkVisibility({ visibilityProperty: true });
    const bounds = visibleRect(element, clips);
    const lastPlace = place;
    place = JSON.stringify([isVisible, bounds]);
    if (place === lastPlace) return false;
    if (bounds) host.setBounds(bounds);
    if (bounds || !isVisible) host.setVisible(isVisible);
    return true;
  };
  const step = () => {
    stillFrames = sync() ? 0 : stillFrames + 1;
    frame = stillFrames < settleFrames ? requestAnimationFrame(step) : 0;
  };
  const follow = () => {
    stillFrames = 0;
    if (!frame) step();
  };
  const followScroll = ({ target }: Event) => {
    if (target instanceof Node && target.contains(element)) follow();
  };

  const sizes = new ResizeObserver(follow);
  for (const each of [element, ...clips]) sizes.observe(each);
  const shapes = new MutationObserver(follow);
  for (const each of [element, ...ancestors])
    shapes.observe(each, { attributeFilter: shapingAttributes });
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener("resize", follow, { signal });
  window.addEventListener(layoutSyncEvent, follow, { signal });
  window.addEventListener("scroll", followScroll, { signal, capture: true });
  follow();

  return () => {
    cancelAnimationFrame(frame);
    sizes.disconnect();
    shapes.disconnect();
    listening.abort();
    host.setVisible(false);
  };
}

function ancestorsOf(element: HTMLElement): HTMLElement[] {
  const { parentElement } = element;
  return parentElement ? [parentElement, ...ancestorsOf(parentElement)] : [];
}

/** In whole pixels; null when nothing of the element is in sight. */
function visibleRect(element: HTMLElement, clips: HTMLElement[]): PanelRect | null {
  const sides = element.getBoundingClientRect();
  let { left, top, right, bottom } = sides;
  for (const clip of clips) {
    const edge = clip.getBoundingClientRect();
    left = Math.max(left, edge.left);
    top = Math.max(top, edge.top);
    right = Math.min(right, edge.right);
    bottom = Math.min(bottom, edge.bottom);
  }
  const [width, height] = [Math.round(right - left), Math.round(bottom - top)];
  if (width <= 0 || height <= 0) return null;
  return { x: Math.round(left), y: Math.round(top), width, height };
}
