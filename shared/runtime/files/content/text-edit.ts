/**
 * Describes the change from one text to another as a single replaced span. Applying
 * `editBetween(before, after)` to `before` gives `after` again.
 */
export interface TextEdit {
  start: number;
  removeCount: number;
  insertText: string;
}

/** All between the first and the last sign that differ. */
export function editBetween(before: string, after: string): TextEdit {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before.charCodeAt(start) === after.charCodeAt(start)) start++;
  let tail = 0;
  const isSame = () =>
    before.charCodeAt(before.length - tail - 1) === after.charCodeAt(after.length - tail - 1);
  // Signs already counted in `start` are not counted twice: from "aa" to "aaa" it is 2 and `tail`
  // stays 0, so "a" is inserted at 2 and nothing removed.
  while (tail < shorter - start && isSame()) tail++;
  return {
    start,
    removeCount: before.length - tail - start,
    insertText: after.slice(start, after.length - tail),
  };
}

export function applyEdit(text: string, { start, removeCount, insertText }: TextEdit): string {
  return text.slice(0, start) + insertText + text.slice(start + removeCount);
}
