import { applyEdit, editBetween, type TextEdit } from "./text-edit.ts";

/** Makes in a line what two have changed in it; null where both have changed the same words, or some beside each other. */
export function mergeLine(before: string, one: string, other: string): string | null {
  if (one === before) return other;
  if (other === before || other === one) return one;
  // One of them may have words of the other already, which would be there twice.
  const known = newWords(before, other);
  if (newWords(before, one).some((word) => known.includes(word))) return null;
  const [edit, otherEdit] = [editBetween(before, one), editBetween(before, other)];
  const [reach, otherReach] = [reachOf(before, edit), reachOf(before, otherEdit)];
  // Words beside each other say one thing: of "not adopted" and "amended" would come "not amended".
  const areApart = (end: number, start: number) => !/^[^\S\t]?$/.test(before.slice(end, start));
  if (areApart(reach.end, otherReach.start)) return applyEdit(applyEdit(before, otherEdit), edit);
  if (areApart(otherReach.end, reach.start)) return applyEdit(applyEdit(before, edit), otherEdit);
  return null;
}

function newWords(before: string, line: string): string[] {
  const words = line.match(/[\p{L}\p{N}]{2,}/gu) ?? [];
  return words.filter((word) => !before.includes(word));
}

/** In a table in plain text, a comma stands between whole ones. */
const wordsAndNumbers = new RegExp(
  [
    /[\p{L}\p{M}]+/u,
    // 2027-06-14, 6/14/2027, 18:00
    /\d+(?:-\d+){2,}|\d+(?:[:/]\d+)+/,
    // 12,000.50, 12 000
    /(?<![\d,])\d{1,3}(?:[,'’ \u00a0\u202f]\d{3})+(?!\d|,\S)(?:[.,]\d+)?/,
    // 14.06.2027, 1.250,50
    /\d+(?:\.\d+)*(?:(?<!,[\d.]+),\d\d?(?!\d|,\S))?/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "gu",
);

/** Of two changes of one word or number would come a third, which neither has written. */
function reachOf(text: string, { start, removeCount, insertText }: TextEdit) {
  const reach = { start, end: start + removeCount };
  for (const { index, 0: word } of text.matchAll(wordsAndNumbers)) {
    const end = index + word.length;
    const isIn = start < end && start + removeCount > index;
    const isNextTo =
      (start === end && /^[\p{L}\p{M}\d]/u.test(insertText)) ||
      (start + removeCount === index && /[\p{L}\p{M}\d]$/u.test(insertText));
    if (!isIn && !isNextTo) continue;
    reach.start = Math.min(reach.start, index);
    reach.end = Math.max(reach.end, end);
  }
  return reach;
}
