import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { ListElements } from "./list-elements.ts";
import { watchSelection } from "./plain-clicks.ts";
import type { Keyed } from "./row-layout.ts";
import type { ScrollPosition } from "./scroll-position.ts";
import { markElement } from "./text-mark.ts";

/** Longer than the pause between two steps of a wheel that is being turned. */
const restAfterMs = 200;

export const fields = "input, textarea, select, [contenteditable]";
const foldingHeaders = "[aria-expanded]:not([aria-haspopup])";

/** Tells a scroll position what the reader does with wheel, keys, pointer and finger. */
export function watchReader<Row extends Keyed>(
  box: HTMLElement,
  elements: ListElements,
  position: ScrollPosition<Row>,
  update: () => void,
  showStart: () => void,
): Disposer {
  const listening = new AbortController();
  const options = { signal: listening.signal, passive: true, capture: true };
  let restTimer: ReturnType<typeof setTimeout> | undefined;
  let releaseFrame = 0;
  let isPressed = false;
  let hasSelected = () => false;

  const onScroll = () => {
    update();
    clearTimeout(restTimer);
    restTimer = setTimeout(() => {
      position.rest();
      update();
    }, restAfterMs);
  };

  const onWheel = ({ deltaX, deltaY, ctrlKey }: WheelEvent) => {
    if (ctrlKey || Math.abs(deltaY) <= Math.abs(deltaX)) return;
    if (deltaY < 0) position.intendUpward();
    else position.followIfAtEnd();
    update();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, shiftKey, metaKey, target } = event;
    if (event.defaultPrevented || (target as Element).closest(fields)) return;
    // The browser would glide to where an end was when the key went down.
    if (key === "End" || (metaKey && key === "ArrowDown")) {
      event.preventDefault();
      position.follow();
    } else if (key === "Home" || (metaKey && key === "ArrowUp")) {
      event.preventDefault();
      position.intendUpward();
      showStart();
    } else if (key === "PageUp" || key === "ArrowUp" || (key === " " && shiftKey)) {
      position.intendUpward();
    }
    update();
  };

  const press = () => {
    cancelAnimationFrame(releaseFrame);
    isPressed = true;
    hasSelected = watchSelection(box);
    position.hold();
  };

  // A frame later, since the click that may follow has to find everything where it was.
  const release = () => {
    if (!isPressed) return;
    isPressed = false;
    releaseFrame = requestAnimationFrame(() => {
      // What has just been selected is not carried off.
      if (hasSelected()) {
        position.stand();
        position.followIfAtEnd();
      }
      position.release();
      update();
    });
  };

  const onClick = ({ target }: MouseEvent) => {
    const header = (target as Element).closest(foldingHeaders);
    const [key, row] = (header && elements.rowAround(header)) ?? [];
    if (!header || !key || !row) return;
    position.keep(key, elements.screenYOf(header), markElement(row, header));
    update();
  };

  // A finger that scrolls cancels its pointer, so touches are watched by themselves.
  const isMouse = ({ pointerType, button }: PointerEvent) => pointerType !== "touch" && button <= 0;
  box.addEventListener("scroll", onScroll, { signal: listening.signal });
  box.addEventListener("keydown", onKeyDown, { signal: listening.signal });
  box.addEventListener("wheel", onWheel, options);
  box.addEventListener("click", onClick, options);
  box.addEventListener("pointerdown", (event) => isMouse(event) && press(), options);
  box.addEventListener("touchstart", onTouchStart, options);
  for (const type of ["pointerup", "pointercancel"] as const) {
    window.addEventListener(type, (event) => isMouse(event) && release(), options);
  }
  window.addEventListener("contextmenu", release, options);
  window.addEventListener("blur", release, { signal: listening.signal });

  /** The end of a touch is told to the element where it began, even when that has left the page. */
  function onTouchStart({ target }: TouchEvent) {
    press();
    for (const type of ["touchend", "touchcancel"]) {
      target?.addEventListener(type, release, { once: true, passive: true });
    }
  }

  return () => {
    listening.abort();
    isPressed = false;
    clearTimeout(restTimer);
    cancelAnimationFrame(releaseFrame);
  };
}
