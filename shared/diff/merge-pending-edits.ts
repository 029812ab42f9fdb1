import type { PendingFileEdit } from "./edit-hunk.ts";

/** So much of an inserted text tells whether it is there. */
const comparedLength = 80;
/** Shorter ones say too little to be missed. */
const tellingLength = 6;

/** A markdown text with what the agent has added and the text lacks, each behind the lines that it followed. */
export function mergePendingEdits(text: string, edits: readonly PendingFileEdit[]): string {
  let merged = text;
  let words = wordsOf(text);
  for (const { insertText, contextBefore } of edits.flatMap(({ hunks }) => hunks)) {
    const inserted = wordsOf(insertText);
    const isTelling = inserted.length >= tellingLength;
    if (!isTelling || words.includes(inserted.slice(0, comparedLength))) continue;
    const context = contextBefore.trim();
    const found = context ? merged.indexOf(context) : -1;
    if (found >= 0) {
      const end = found + context.length;
      merged = `${merged.slice(0, end)}\n${insertText}${merged.slice(end)}`;
    } else {
      merged = `${merged.replace(/([^\n])$/, "$1\n")}\n${insertText}`;
    }
    words = wordsOf(merged);
  }
  return merged;
}

/** However the text is marked up. */
function wordsOf(markdown: string): string {
  return markdown
    .replace(/^\s*\|[|\-:\s]*\|\s*$/gm, "")
    .replace(/\[[ xX~]\]/g, "")
    .replace(/[*_~`#>-]/g, "")
    .replace(/[|\s]+/g, " ")
    .trim();
}
