const SHORTEST_UNIT = 40;
const LONGEST_UNIT = 240;
const FEWEST_REPEATS = 6;

/** Rows of a table, items and code repeat for a reason, and so do figures. */
const PROSE = /^(?!.*^[ \t]*(?:[|>#*+-]|\d+[.)]|```|~~~)).*\p{L}+[^\p{L}]+\p{L}+/msu;
const FENCE = /^[ \t]*(?:```|~~~)/gm;

/**
 * A model can get stuck on one sentence. Of a streaming text that ends so, one copy of it is shown; the
 * finished text is shown as it is.
 */
export function trimRepeatedTail(text: string): string {
  const longest = Math.min(LONGEST_UNIT, Math.floor(text.length / FEWEST_REPEATS));
  let best = { length: 0, count: 1 };
  for (let length = longest; length >= SHORTEST_UNIT; length--) {
    // This runs for every word that streams, and nearly always ends here.
    if (text.at(-1) !== text.at(-1 - length)) continue;
    const unit = text.slice(-length);
    let count = 1;
    while (text.endsWith(unit, text.length - count * length)) count++;
    if (count >= FEWEST_REPEATS && count > best.count && PROSE.test(unit)) best = { length, count };
  }
  if (best.count > 1 && (text.match(FENCE)?.length ?? 0) % 2 === 1) return text;
  return text.slice(0, text.length - best.length * (best.count - 1));
}
