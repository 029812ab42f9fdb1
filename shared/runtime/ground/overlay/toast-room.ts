import type { Disposer } from "../stores/disposers.ts";

/** What nothing may cover that comes by itself: a message box, with the questions and buttons above it. */
const keptClear = "[data-kept-clear]";

/** How far a box of this size in the window's lower right corner has to rise to leave that free. */
export function riseAbove(width: number, height: number): number {
  const tops = Array.from(document.querySelectorAll(keptClear), (element) => {
    // The elements of other chats are still in the document.
    if (!element.checkVisibility({ visibilityProperty: true })) return innerHeight;
    const { top, right, bottom } = element.getBoundingClientRect();
    const isBelow = right > innerWidth - width && bottom > innerHeight - height;
    return isBelow ? top : innerHeight;
  });
  const rise = innerHeight - Math.min(innerHeight, ...tops);
  // In a low window it covers the upper part rather than leave the window.
  return Math.max(0, Math.min(Math.round(rise), innerHeight - height));
}

/** Calls back when that may have changed: a box grows with what is typed, and gives its place to another one. */
export function watchRoom(listener: () => void): Disposer {
  const watched = new Set<Element>();
  const watchNew = () => {
    for (const element of document.querySelectorAll(keptClear)) {
      if (!watched.has(element)) sizes.observe(element);
      watched.add(element);
    }
  };
  const onChange = () => {
    watchNew();
    listener();
  };
  const sizes = new ResizeObserver(onChange);
  watchNew();
  // Another chat comes with a box of its own, or shows the one that it had.
  const changes = new MutationObserver((records) => {
    watchNew();
    if (records.some(({ type }) => type === "attributes")) listener();
  });
  changes.observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ["aria-hidden"],
  });
  // It slides down when a conversation begins.
  const onTransitionEnd = ({ target }: TransitionEvent) => {
    if (target instanceof Element && target.querySelector(keptClear)) listener();
  };
  window.addEventListener("transitionend", onTransitionEnd);
  window.addEventListener("resize", onChange);
  return () => {
    sizes.disconnect();
    changes.disconnect();
    window.removeEventListener("transitionend", onTransitionEnd);
    window.removeEventListener("resize", onChange);
  };
}
