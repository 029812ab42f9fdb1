/** How long whatever slides along a bar takes. */
export const slideMs = 200;
export const slideEasing = "cubic-bezier(0.2, 0, 0, 1)";

export function prefersStillness(): boolean {
  return matchMedia("(prefers-reduced-motion: reduce)").matches;
}
