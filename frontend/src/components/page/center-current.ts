import { prefersStillness } from "../tokens/motion.ts";

/** Scrolls the current entry of a row to its middle. */
export function centerCurrent(row: HTMLElement) {
  const entry = row.querySelector("[aria-current]");
  if (!entry) return;
  const [box, { left, width }] = [row.getBoundingClientRect(), entry.getBoundingClientRect()];
  const middle = left + width / 2 - (box.left + box.width / 2);
  row.scrollBy({ left: middle, behavior: prefersStillness() ? "instant" : "smooth" });
}
