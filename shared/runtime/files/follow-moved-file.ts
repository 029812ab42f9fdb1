import { runInAction } from "mobx";
import { moveEditedText } from "../../sync/queries/edited-texts.ts";
import type { FsMove } from "../../types/realtime.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { movedPath, normalizeFsPath } from "../drive/node-keys.ts";
import { fileLocationKey } from "./file-location.ts";
import { unsavedEditsOf } from "./unsaved-edits.ts";

/** Open tabs, and what is not saved, go with a file that has moved, also with a folder above it. */
export function followMovedFile(runtime: AppRuntime, { from, to }: FsMove) {
  const tabs = runtime.panes.tabStores.flatMap((store) => store.tabsOfType("file"));
  runInAction(() => {
    for (const { content } of tabs) {
      if (content.containerId !== from.containerId) continue;
      const oldPath = normalizeFsPath(content.filePath);
      const path = movedPath(oldPath, from.path, to.path);
      if (path !== oldPath) content.moveTo(to.containerId, path);
    }
  });
  // Those have taken their edits along. Tabs that were not shown yet have not.
  moveKeptEdits(runtime, { from, to });
}

function moveKeptEdits(runtime: AppRuntime, { from, to }: FsMove) {
  const { db, space } = runtime;
  const edits = unsavedEditsOf(runtime);
  const spaceId = space.currentSpaceId;
  if (!edits || !spaceId) return;
  const [oldKey, newKey] = [from, to].map((place) =>
    fileLocationKey({ type: "container", spaceId, ...place }),
  ) as [string, string];
  for (const id of edits.ids()) {
    const edit = edits.get(id);
    const movedId = movedPath(id, oldKey, newKey);
    if (!edit || movedId === id) continue;
    edits.put(movedId, edit);
    edits.remove(id);
    if (db.hasEngine) db.execute(...moveEditedText(id, movedId)).catch(() => {});
  }
}
