import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** Tells whether the user can see an element: it is in view, in a shown tab, and so is the page. */
export function followSight(element: Element, tell: (isSeen: boolean) => void): Disposer {
  let isInView = false;
  const update = () => tell(isInView && document.visibilityState === "visible");
  // Nothing in a hidden tab intersects anything.
  const intersections = new IntersectionObserver((entries) => {
    isInView = entries.at(-1)?.isIntersecting ?? false;
    update();
  });
  intersections.observe(element);
  document.addEventListener("visibilitychange", update);
  return () => {
    intersections.disconnect();
    document.removeEventListener("visibilitychange", update);
  };
}
