const SHORTEST_UNIT = 40;
const LONGEST_UNIT = 240;
const FEWEST_REPEATS = 6;

/** A model can get stuck on one sentence. Of a text that ends so, one copy of it is kept. */
export function trimRepeatedTail(text: string): string {
  const longest = Math.min(LONGEST_UNIT, Math.floor(text.length / FEWEST_REPEATS));
  let best = { length: 0, count: 1 };
  for (let length = longest; length >= SHORTEST_UNIT; length--) {
    // This runs for every word that streams, and nearly always ends here.
    if (text.at(-1) !== text.at(-1 - length)) continue;
    const unit = text.slice(-length);
    let count = 1;
    while (text.endsWith(unit, text.length - count * length)) count++;
    if (count >= FEWEST_REPEATS && count > best.count && unit.trim()) best = { length, count };
  }
  return text.slice(0, text.length - best.length * (best.count - 1));
}
