import type { EditHunk } from "./edit-hunk.ts";

type Context = string | null | undefined;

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
