/**
 * Turns bytes into text in steps of 1024: 1536 gives 1.5 KB.
 */
const STEP = 1024;

/** Of so many bytes. */
export function sizeText(bytes: number): string {
  if (bytes < STEP) return `${bytes} B`;
  let size = bytes / STEP;
  let unit = 0;
  // Stops at GB, however large the number gets.
  for (; size >= STEP && unit < 2; unit++) size /= STEP;
  return `${size.toFixed(1)} ${["KB", "MB", "GB"][unit]}`;
}
