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

/** What the agent has changed in one file, and the user has neither kept nor undone yet. */
export interface PendingFileEdit {
  fileEditId: string;
  /** The conversation in which it did so. */
  threadId: string;
  threadTitle?: string;
  hunks: readonly EditHunk[];
}

/** Without the newlines at its end, so that a mark over an insertion stops with its last line. */
export function insertedLength(text: string): number {
  return text.replace(/\n+$/, "").length;
}

export function insertedRange(start: number, insertText: string) {
  return { start, insertEnd: start + insertedLength(insertText), renderInserted: true };
}
