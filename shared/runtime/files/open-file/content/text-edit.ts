export interface TextEdit {
  start: number;
  removeCount: number;
  insertText: string;
}

/** In one comparison. Sign by sign, a text of some MB takes longer than a frame. */
const blockLength = 4096;

/** All between the first and the last sign that differ. */
export function editBetween(before: string, after: string): TextEdit {
  const shorter = Math.min(before.length, after.length);
  const start = countEqual(shorter, (from, to) => before.slice(from, to) === after.slice(from, to));
  const partFromEnd = (text: string, from: number, to: number) =>
    text.slice(text.length - to, text.length - from);
  const tail = countEqual(
    shorter - start,
    (from, to) => partFromEnd(before, from, to) === partFromEnd(after, from, to),
  );
  return {
    start,
    removeCount: before.length - tail - start,
    insertText: after.slice(start, after.length - tail),
  };
}

/** How far two texts agree, of `most` signs. */
function countEqual(most: number, agree: (from: number, to: number) => boolean): number {
  let count = 0;
  for (const size of [blockLength, 1]) {
    while (count + size <= most && agree(count, count + size)) count += size;
  }
  return count;
}

export function applyEdit(text: string, { start, removeCount, insertText }: TextEdit): string {
  return text.slice(0, start) + insertText + text.slice(start + removeCount);
}
