/** Makes in a line what two have changed in it; null where both have changed the same place. */
export function mergeLine(before: string, one: string, other: string): string | null {
  if (one === before) return other;
  if (other === before || other === one) return one;
  // One of them may have words of the other already, which would be there twice.
  const known = newWords(before, other);
  if (newWords(before, one).some((word) => known.includes(word))) return null;
  const parts = partsOf(before);
  const changes = [one, other].map((line) => changeBetween(parts, partsOf(line)));
  const [first, last] = changes.sort((a, b) => a.start - b.start) as [PartsChange, PartsChange];
  const between = parts.slice(first.end, last.start).join("");
  // Neighbouring words say one thing: "not accepted" and "rejected" would become "not rejected".
  if (/^\p{Zs}?$/u.test(between)) return null;
  const [head, tail] = [parts.slice(0, first.start), parts.slice(last.end)];
  return [...head, ...first.parts, between, ...last.parts, ...tail].join("");
}

function newWords(before: string, line: string): string[] {
  const words = line.match(/[\p{L}\p{N}]{2,}/gu) ?? [];
  return words.filter((word) => !before.includes(word));
}

/**
 * All between blanks or the separators of a table is one part, since of two changes in it would come a third one that
 * neither has written. So are "12,000.50" and "12 000", but the number of an item stands for itself. Languages without
 * blanks have signs between their clauses.
 */
const part = /^\s*\d+(?=[.)]\s)|(?:[^\s,;|[\]，、。；]|(?<=\d)[\p{Zs},](?=\d))+|./gsu;

const partsOf = (line: string): readonly string[] => line.match(part) ?? [];

interface PartsChange {
  start: number;
  end: number;
  parts: readonly string[];
}

/** All between the first and the last part that differ. */
function changeBetween(before: readonly string[], after: readonly string[]): PartsChange {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let tail = 0;
  while (tail < shorter - start && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  return { start, end: before.length - tail, parts: after.slice(start, after.length - tail) };
}
