import { type RefObject, useEffect } from "react";
import { prefersStillness } from "../tokens/motion.ts";

/** Keeps the current entry of a row in its middle, whatever room the row has. */
export function useCenteredCurrent(
  row: RefObject<HTMLElement | null>,
  current: string | undefined,
  onCentered?: (row: HTMLElement) => void,
) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another entry is the current one
  useEffect(() => {
    const element = row.current;
    if (!element) return;
    const sizes = new ResizeObserver(() => {
      centerCurrent(element);
      onCentered?.(element);
    });
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [current]);
}

function centerCurrent(row: HTMLElement) {
  const entry = row.querySelector("[aria-current]");
  if (!entry) return;
  const [box, { left, width }] = [row.getBoundingClientRect(), entry.getBoundingClientRect()];
  const middle = left + width / 2 - (box.left + box.width / 2);
  row.scrollBy({ left: middle, behavior: prefersStillness() ? "instant" : "smooth" });
}
