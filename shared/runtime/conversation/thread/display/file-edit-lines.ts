/*
 * Turns the hunks of a file edit into line counts, a summary sentence, a badge and a list of lines
 * to draw. Hunks come from the agent in uncertain shape, so counts and lines both pass through
 * `parseHunks`, which drops what it cannot read instead of throwing. Counting and splitting share
 * `countLines`, so the numbers agree with the lines shown.
 */
import { plural, t } from "@lingui/core/macro";
import type { EditHunk } from "../../../../diff/edit-hunk.ts";
import { isRecord, parseJson, textOf } from "../../../../json.ts";
import { countLines } from "../../../../tools/label-text.ts";

export interface DiffLine {
  type: "context" | "removed" | "added" | "collapsed";
  text: string;
  /** How many lines a collapsed one stands for. */
  hiddenCount?: number;
}

export interface LineStats {
  added: number;
  removed: number;
}

export interface EditBadge extends LineStats {
  badge: "deleted" | "new" | null;
}

export const DIFF_CONTEXT_LINES = 3;

type EditType = string | null | undefined;

/** Takes a list or its JSON text, as the agent has sent it. */
function parseHunks(hunks: unknown): Partial<EditHunk>[] {
  // Input that does not parse falls back to itself: a real list passes the check below, and broken
  // JSON stays a string and ends as an empty list.
  const list = parseJson(hunks) ?? hunks;
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).map((hunk) => ({
    contextBefore: textOf(hunk.contextBefore),
    removedText: textOf(hunk.removedText),
    insertText: textOf(hunk.insertText),
    contextAfter: textOf(hunk.contextAfter),
  }));
}

/**
 * Null means that nothing is known, as opposed to zeros. A creation without content falls through
 * to its hunks, and a deletion has no counts here.
 */
export function fileEditLineStats(
  editType: EditType,
  content: string | null | undefined,
  hunks: unknown,
): LineStats | null {
  if (editType === "create" && content) return { added: countLines(content), removed: 0 };
  const list = editType === "delete" ? [] : parseHunks(hunks);
  if (list.length === 0) return null;
  return {
    added: list.reduce((sum, { insertText }) => sum + countLines(insertText), 0),
    removed: list.reduce((sum, { removedText }) => sum + countLines(removedText), 0),
  };
}

/**
 * Missing stats count as zeros. Deletion is checked first and so wins over the edit type. A
 * creation with stats is told even at 0 lines, whereas an edit without any change gives an empty
 * string.
 */
export function fileEditSummary(
  editType: EditType,
  isDelete: boolean,
  stats: LineStats | null,
): string {
  const { added = 0, removed = 0 } = stats ?? {};
  if (isDelete)
    return removed
      ? plural(removed, {
          one: "Deleted file with # line of code",
          other: "Deleted file with # lines of code",
        })
      : t`Deleted file`;
  if (editType === "create" && stats)
    return plural(added, {
      one: "Created new file with # line of code",
      other: "Created new file with # lines of code",
    });
  if (added && removed) return t`Added ${added} and deleted ${removed} lines of code`;
  if (added) return plural(added, { one: "Added # line of code", other: "Added # lines of code" });
  return removed
    ? plural(removed, { one: "Deleted # line of code", other: "Deleted # lines of code" })
    : "";
}

/** `isTerminal`: the call has failed, or was cancelled. */
export function fileEditBadge(
  editType: EditType,
  isDelete: boolean,
  isRunning: boolean,
  stats: LineStats | null,
  isTerminal = false,
): EditBadge | null {
  if (isRunning || isTerminal) return null;
  const { added = 0, removed = 0 } = stats ?? {};
  if (isDelete) return { badge: "deleted", added: 0, removed };
  if (editType === "create") return { badge: "new", added, removed: 0 };
  // A plain edit gets a badge only for its numbers, so one that changed nothing has none.
  return added || removed ? { badge: null, added, removed } : null;
}

/**
 * Joins the hunks in their given order, with removed lines before added ones and no mark between
 * hunks. A creation gives null, as does an edit without any lines, so callers never get an empty
 * list.
 */
export function diffLinesFromHunks(editType: EditType, hunks: unknown): DiffLine[] | null {
  if (editType === "create") return null;
  const lines: DiffLine[] = [];
  for (const hunk of parseHunks(hunks)) {
    const runs = [
      collapseContextLines(hunk.contextBefore, "before"),
      linesOf(hunk.removedText, "removed"),
      linesOf(hunk.insertText, "added"),
      collapseContextLines(hunk.contextAfter, "after"),
    ];
    // `flatMap` takes several times as long, which counts for a file that was written anew.
    for (const run of runs) for (const line of run) lines.push(line);
  }
  return lines.length > 0 ? lines : null;
}

/**
 * Keeps the three lines nearest the change: the last ones before it, the first ones after it. Five
 * lines become a marker for 2 and three lines; with three or fewer there is no marker.
 */
function collapseContextLines(text: string | undefined, side: "before" | "after"): DiffLine[] {
  const lines = linesOf(text, "context");
  const hiddenCount = lines.length - DIFF_CONTEXT_LINES;
  if (hiddenCount <= 0) return lines;
  const collapsed: DiffLine = { type: "collapsed", text: "", hiddenCount };
  return side === "before"
    ? [collapsed, ...lines.slice(hiddenCount)]
    : [...lines.slice(0, DIFF_CONTEXT_LINES), collapsed];
}

function linesOf(text: string | undefined, type: DiffLine["type"]): DiffLine[] {
  // The limit cuts off the empty piece after a final line break: "old\n" splits into two pieces,
  // and the count of 1 keeps just "old". Missing text has a count of 0 and gives no line at all.
  return (text ?? "").split("\n", countLines(text)).map((line) => ({ type, text: line }));
}
