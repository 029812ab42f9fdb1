import { applyEdit, editBetween, type TextEdit } from "./text-edit.ts";

/** A comma between digits is part of a number. The number of an item that only counts has a mark before it. */
const signs = /[\t;|\]，、。；]|\s\s|\p{Pd}>?\s|(?<!\d),|,(?!\s?\d)|(?<=^\s+\u1680\d+)[.)]/u;

/** One is enough, but beside a number a short one belongs to it: "14 de junio", "18 Uhr 30". */
const someWords = /(?<!\d)\s\S+\s(?!\d)|\s[^\s\p{L}]*\p{L}.{4,}\s/u;

/**
 * Parts two places of a line. What stands closer together is read as one value, and of two changes in it would come a
 * third one that neither has written.
 */
const parting = new RegExp(`(?:${signs.source}|${someWords.source})(?=.)`, "gsu");

/** Makes in a line what two have changed in it; null where both have changed the same place. */
export function mergeLine(before: string, one: string, other: string): string | null {
  if (one === before) return other;
  if (other === before || other === one) return one;
  // One of them may have words of the other already, which would be there twice.
  const known = newWords(before, other);
  if (newWords(before, one).some((word) => known.includes(word))) return null;
  const edits = [editBetween(before, one), editBetween(before, other)];
  const [first, last] = edits.sort((a, b) => a.start - b.start) as [TextEdit, TextEdit];
  // With the signs around what is between them.
  parting.lastIndex = first.start + first.removeCount + 1;
  const areApart = parting.test(` ${before} `.slice(0, last.start + 2));
  return areApart ? applyEdit(applyEdit(before, last), first) : null;
}

function newWords(before: string, line: string): string[] {
  const words = line.match(/[\p{L}\p{N}]{2,}/gu) ?? [];
  return words.filter((word) => !before.includes(word));
}
