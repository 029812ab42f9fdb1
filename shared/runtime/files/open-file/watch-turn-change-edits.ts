import { autorun, observable } from "mobx";
import type { EditHunk, PendingFileEdit } from "../../../diff/edit-hunk.ts";
import { editorText } from "../../../sync/editor-text.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectPendingPathChanges } from "../../../sync/queries/reviewed-changes.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import {
  changeDisplayPath,
  turnChangePathFromRow,
} from "../../conversation/changes/turn-change.ts";
import type { TurnChangeDiff } from "../../conversation/changes/turn-change-diffs.ts";
import { TurnChangesStore } from "../../conversation/changes/turn-changes-store.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import type { FileContent } from "./file-content.ts";

/**
 * Tells what the agent has changed in a file and the user has neither kept nor undone, oldest first, and
 * again whenever that is decided or the agent writes on.
 */
export function watchTurnChangeEdits(
  runtime: AppRuntime,
  content: FileContent,
  onEdits: (edits: readonly PendingFileEdit[]) => void,
): Disposer {
  runtime.adoptChanges(TurnChangesStore);
  const { changes } = runtime;
  const { containerId } = content;
  if (!containerId) return () => {};
  const rows = observable.box<readonly SqlRow[]>([], { deep: false });
  const watch = runtime.sync.watch("turnChangePathDetail", {
    params: () => ({ container_id: containerId }),
    scope: () => ({ type: "space", id: content.spaceId }),
    intent: "foreground",
    protectWhile: () => true,
    local: () => selectPendingPathChanges(containerId, content.filePath),
    onRows: (found) => rows.set(found),
  });
  const pending = () =>
    rows.get().flatMap((row) => {
      const path = turnChangePathFromRow(row);
      // The end of a path is the same as that of another in a folder of its name.
      const isOfFile = changeDisplayPath(path) === content.filePath;
      return isOfFile ? [{ path, threadTitle: row.thread_title?.toString() }] : [];
    });

  const disposers = new Disposers();
  disposers.add(
    () => watch.dispose(),
    autorun(() => {
      for (const { path } of pending()) {
        if (changes.isReachable(path)) void changes.diffs.get(path);
      }
    }),
    autorun(() => {
      const edits = pending().flatMap(({ path, threadTitle }) => {
        const diff = changes.diffs.read(path);
        if (!diff?.hunks.length) return [];
        const { id: fileEditId, threadId } = path;
        return { fileEditId, threadId, threadTitle, hunks: editorHunks(diff) };
      });
      onEdits(edits);
    }),
  );
  return () => disposers.dispose();
}

const hunksOfDiffs = new WeakMap<TurnChangeDiff, readonly EditHunk[]>();

/** With the texts as an editor has them. The same diff gives the same hunks. */
function editorHunks(diff: TurnChangeDiff): readonly EditHunk[] {
  const hunks =
    hunksOfDiffs.get(diff) ??
    diff.hunks.map((hunk) => ({
      ...hunk,
      insertText: editorText(hunk.insertText),
      removedText: hunk.removedText && editorText(hunk.removedText),
      contextBefore: editorText(hunk.contextBefore),
      contextAfter: hunk.contextAfter && editorText(hunk.contextAfter),
    }));
  hunksOfDiffs.set(diff, hunks);
  return hunks;
}
