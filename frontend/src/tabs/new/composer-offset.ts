/** On a phone the keyboard takes the lower half of the page. */
const narrowOffsetLimit = 48;

/** The height of the spacer that puts the composer's centre at that of the page. */
export function composerOffset(
  containerHeight: number,
  composerHeight: number,
  offsetAbove: number,
  isNarrow = false,
): number {
  const offset = Math.round(Math.max(0, containerHeight / 2 - composerHeight / 2 - offsetAbove));
  return isNarrow ? Math.min(offset, narrowOffsetLimit) : offset;
}
