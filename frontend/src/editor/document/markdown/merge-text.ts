import { diffArrays } from "diff";

interface Edit {
  start: number;
  end: number;
  insert: string;
}

/** Beyond this, two texts count as wholly different, before a key has to wait for the search. */
const searchLimits = { maxEditLength: 400 };

/**
 * Makes the changes between `before` and `after` in another form of `before`. What is sure to fit comes last:
 * each further text keeps less of the form around the changes, and the last one is `after`.
 */
export function* mergeText(before: string, after: string, form: string): Iterable<string> {
  const changes = editsBetween(before, after);
  const distance = (edit: Edit) =>
    Math.min(
      ...changes.map((change) => Math.max(change.start - edit.end, edit.start - change.end)),
    );
  const differences = editsBetween(before, form)
    .map((edit) => ({ edit, distance: distance(edit) }))
    .filter((one) => one.distance >= 0)
    .sort((a, b) => a.distance - b.distance)
    .map(({ edit }) => edit);
  for (let given = 0; given < differences.length; given = given * 2 || 1) {
    yield applyEdits(before, [...changes, ...differences.slice(given)]);
  }
  yield after;
}

function applyEdits(text: string, edits: Edit[]): string {
  let result = "";
  let position = 0;
  for (const { start, end, insert } of edits.sort((a, b) => a.start - b.start || a.end - b.end)) {
    result += text.slice(position, start) + insert;
    position = end;
  }
  return result + text.slice(position);
}

/** Word by word, with the equal ends set aside first. */
function editsBetween(before: string, after: string): Edit[] {
  if (before === after) return [];
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-tail - 1) === after.at(-tail - 1)) tail++;
  const older = before.slice(head, before.length - tail);
  const newer = after.slice(head, after.length - tail);
  const runs =
    older && newer ? diffArrays(wordsOf(older), wordsOf(newer), searchLimits) : undefined;
  if (!runs) return [{ start: head, end: before.length - tail, insert: newer }];

  const edits: Edit[] = [];
  let position = head;
  for (const { value, added, removed } of runs) {
    const text = value.join("");
    const last = edits.at(-1);
    const edit = last?.end === position ? last : { start: position, end: position, insert: "" };
    if (!added) position += text.length;
    if (!added && !removed) continue;
    if (edit !== last) edits.push(edit);
    if (added) edit.insert += text;
    else edit.end = position;
  }
  return edits;
}

function wordsOf(text: string): string[] {
  return text.match(/[\p{L}\p{N}]+|./gsu) ?? [];
}
