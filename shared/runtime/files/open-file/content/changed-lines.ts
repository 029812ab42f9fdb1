import { compareLines } from "../../../../diff/compute-edit-hunks.ts";

/** Lines that have others in their place. */
export interface LineChange {
  start: number;
  end: number;
  lines: string[];
}

/** Where as many lines have come as gone they are the same ones in their order, unless a search finds more of them. */
export function changedLines(before: string[], after: string[]): LineChange[] {
  const found = searchChanges(before, after);
  if (before.length !== after.length) return found;
  const inPlace = before.flatMap((line, start) => {
    const newer = after[start] as string;
    return line === newer ? [] : { start, end: start + 1, lines: [newer] };
  });
  const changed = found.reduce((sum, { start, end }) => sum + end - start, 0);
  return inPlace.length <= changed ? inPlace : found;
}

function searchChanges(before: string[], after: string[]): LineChange[] {
  const whole = wholeChange(before, after);
  const runs = compareLines(before.slice(whole.start, whole.end), whole.lines);
  if (!runs) return [whole];
  const changes: LineChange[] = [];
  let position = whole.start;
  let open: LineChange | undefined;
  for (const { value, added, removed } of runs) {
    const start = position;
    if (!added) position += value.length;
    if (!added && !removed) {
      open = undefined;
      continue;
    }
    if (!open) {
      open = { start, end: start, lines: [] };
      changes.push(open);
    }
    open.end = position;
    if (added) open.lines = value;
  }
  return changes.map((change, index) => {
    return slideDown(before, change, changes[index + 1]?.start ?? before.length);
  });
}

/** From the first to the last line that differs. */
function wholeChange(before: string[], after: string[]): LineChange {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let tail = 0;
  while (tail < shorter - start && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  return { start, end: before.length - tail, lines: after.slice(start, after.length - tail) };
}

/** What is added or gone between equal lines could be here or further down. For everybody it is further down. */
function slideDown(before: string[], change: LineChange, limit: number): LineChange {
  const { start, end, lines } = change;
  const isAdded = start === end;
  if (!isAdded && lines.length > 0) return change;
  const lineAt = (step: number) => (isAdded ? lines[step % lines.length] : before[start + step]);
  let steps = 0;
  while (end + steps < limit && before[end + steps] === lineAt(steps)) steps++;
  const turned = lines.map((_, index) => lineAt(index + steps) as string);
  return { start: start + steps, end: end + steps, lines: turned };
}

/** What a part of the text has become. */
export function withChanges(
  before: string[],
  changes: readonly LineChange[],
  from = 0,
  to = before.length,
): string {
  let text = "";
  let position = from;
  for (const { start, end, lines } of changes) {
    text += before.slice(position, start).join("") + lines.join("");
    position = end;
  }
  return text + before.slice(position, to).join("");
}
