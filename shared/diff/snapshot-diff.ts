import { nextTask } from "../next-task.ts";
import {
  type DiffLine,
  diffLinesFromHunks,
  fileEditLineStats,
  type LineStats,
} from "../runtime/conversation/thread/display/file-edit-lines.ts";
import { computeEditHunks } from "./compute-edit-hunks.ts";
import type { EditHunk } from "./edit-hunk.ts";
import { decodeSnapshotText } from "./snapshot-text.ts";

export interface SnapshotDiff {
  hunks: EditHunk[];
  diffLines: DiffLine[] | null;
  lineStats: LineStats;
}

type Snapshot = Uint8Array | null | undefined;

/**
 * A missing snapshot is the empty text. Fails for what is no UTF-8. Each step has a task of its own:
 * together, or for several files whose snapshots are there at once, they would hold the page up.
 */
export async function buildSnapshotDiff(
  beforeBytes: Snapshot,
  afterBytes: Snapshot,
): Promise<SnapshotDiff> {
  await nextTask();
  const before = decodeSnapshotText(beforeBytes);
  const after = decodeSnapshotText(afterBytes);
  await nextTask();
  const hunks = computeEditHunks(before, after);
  await nextTask();
  const shown = hunks.map((hunk, index) => following(hunks[index - 1], hunk, before));
  return {
    hunks,
    diffLines: diffLinesFromHunks(null, shown),
    lineStats: fileEditLineStats(null, null, hunks) ?? { added: 0, removed: 0 },
  };
}

/** Takes as context all that the hunk before has not shown: no line twice, and no unmarked leap. */
function following(previous: EditHunk | undefined, hunk: EditHunk, before: string): EditHunk {
  if (!previous) return hunk;
  const { start, removeCount, contextAfter = "" } = previous;
  const lineBreak = contextAfter.endsWith("\n") ? 0 : 1;
  const shownUpTo = start + removeCount + contextAfter.length + lineBreak;
  return { ...hunk, contextBefore: before.slice(shownUpTo, hunk.start) };
}
