import { type EditHunk, insertedLength, insertedRange } from "./edit-hunk.ts";

type Context = string | null | undefined;

/**
 * Where a change stands in a text that may have been edited since. Where its inserted text is gone,
 * or it has none, its surroundings say where, and `renderInserted` is false.
 */
export function locateEditHunk(text: string, hunk: EditHunk) {
  const { insertText } = hunk;
  const needle = insertText.slice(0, insertedLength(insertText)) || insertText;
  const insertedAt = needle ? findAnchoredOccurrence(text, needle, hunk) : null;
  if (insertedAt !== null) return insertedRange(insertedAt, insertText);
  const anchor = findAnchorByContext(text, hunk);
  if (anchor === null) return null;
  const renderInserted = needle !== "" && text.startsWith(needle, anchor);
  return { ...insertedRange(anchor, insertText), renderInserted };
}

/** Null also where a text has not got the change yet, or no longer has it: what it removes stands there. */
export function locateMadeChange(text: string, hunk: EditHunk) {
  const exactPlace = placeAmongLines(text, hunk);
  if (exactPlace) return exactPlace;
  const place = locateEditHunk(text, hunk);
  const removed = hunk.removedText?.trim();
  if (!place || place.renderInserted || !removed) return place;
  const { start } = place;
  // A blank line may stand before it.
  return text.slice(start, start + hunk.removeCount + 2).includes(removed) ? null : place;
}

/** Where nothing around the change is another since. That tells short and repeated lines apart. */
function placeAmongLines(text: string, { contextBefore, insertText, contextAfter }: EditHunk) {
  const lines = contextBefore + insertText + (contextAfter ?? "");
  const isAtEnd = contextAfter === undefined && text.endsWith(lines);
  const at = isAtEnd ? text.length - lines.length : contextAfter && onlyOccurrence(text, lines);
  if (typeof at !== "number" || (contextBefore === "" && at !== 0)) return null;
  const renderInserted = insertText !== "";
  return { ...insertedRange(at + contextBefore.length, insertText), renderInserted };
}

/** The only occurrence of a needle, or the only one between the lines around a change. */
export function findAnchoredOccurrence(
  text: string,
  needle: string,
  { contextBefore, contextAfter }: Pick<EditHunk, "contextBefore" | "contextAfter">,
): number | null {
  const offsets = findAllOccurrences(text, needle);
  if (offsets.length <= 1) return offsets[0] ?? null;
  const before = lastContextLine(contextBefore) ?? "";
  const after = firstContextLine(contextAfter) ?? "";
  // Two more characters leave room for a line end of either kind.
  const [offset, ...others] = offsets.filter((start) => {
    const end = start + needle.length;
    return (
      text.slice(Math.max(0, start - before.length - 2), start).includes(before) &&
      text.slice(end, end + after.length + 2).includes(after)
    );
  });
  return offset === undefined || others.length ? null : offset;
}

/** Where a change applies in a document that may have moved on; null rather than a guess. */
export function findAnchorByContext(
  text: string,
  { contextBefore, contextAfter }: Pick<EditHunk, "contextBefore" | "contextAfter">,
): number | null {
  const before = lastContextLine(contextBefore);
  const beforeAt = before && onlyOccurrence(text, before);
  if (before && typeof beforeAt === "number") {
    const end = beforeAt + before.length;
    return text[end] === "\n" ? end + 1 : end;
  }
  const after = firstContextLine(contextAfter);
  return after ? onlyOccurrence(text, after) : null;
}

export function lastContextLine(context: Context): string | null {
  return context?.split("\n").findLast((line) => line.trimEnd()) ?? null;
}

export function firstContextLine(context: Context): string | null {
  return context?.split("\n").find((line) => line.trimEnd()) ?? null;
}

/** Every offset at which the needle occurs; occurrences do not overlap. */
export function findAllOccurrences(text: string, needle: string): number[] {
  const offsets: number[] = [];
  const step = Math.max(1, needle.length);
  for (let from = 0; from <= text.length; ) {
    const offset = text.indexOf(needle, from);
    if (offset < 0) break;
    offsets.push(offset);
    from = offset + step;
  }
  return offsets;
}

function onlyOccurrence(text: string, needle: string): number | null {
  const [offset, ...others] = findAllOccurrences(text, needle);
  return offset === undefined || others.length ? null : offset;
}
