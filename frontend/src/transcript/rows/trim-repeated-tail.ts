const shortestUnit = 40;
const longestUnit = 240;
const fewestRepeats = 6;

/** Rows of a table, items and code repeat for a reason, and so do figures. */
const prosePattern = /^(?!.*^[ \t]*(?:[|>#*+-]|\d+[.)]|```|~~~)).*\p{L}+[^\p{L}]+\p{L}+/msu;
const fencePattern = /^[ \t]*(?:```|~~~)/gm;

/**
 * A model can get stuck on one sentence. Of a streaming text that ends so, one copy of it is shown; the
 * finished text is shown as it is.
 */
export function trimRepeatedTail(text: string): string {
  const longest = Math.min(longestUnit, Math.floor(text.length / fewestRepeats));
  let best = { length: 0, count: 1 };
  for (let length = longest; length >= shortestUnit; length--) {
    // This runs for every word that streams, and nearly always ends here.
    if (text.at(-1) !== text.at(-1 - length)) continue;
    const unit = text.slice(-length);
    let count = 1;
    while (text.endsWith(unit, text.length - count * length)) count++;
    if (count >= fewestRepeats && count > best.count && prosePattern.test(unit))
      best = { length, count };
  }
  if (best.count > 1 && (text.match(fencePattern)?.length ?? 0) % 2 === 1) return text;
  return text.slice(0, text.length - best.length * (best.count - 1));
}
