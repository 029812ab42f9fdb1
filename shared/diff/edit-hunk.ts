/** One change of a text, as the agent made it. */
export interface EditHunk {
  /** Offset in the text before the change. */
  start: number;
  removeCount: number;
  insertText: string;
  removedText?: string;
  contextBefore: string;
  contextAfter?: string;
}

/** Without the newlines at its end, so that a mark over an insertion stops with its last line. */
export function insertedLength(text: string): number {
  return text.replace(/\n+$/, "").length;
}

export function insertedRange(start: number, insertText: string) {
  return { start, insertEnd: start + insertedLength(insertText), renderInserted: true };
}
