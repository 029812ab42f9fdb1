import { runInAction } from "mobx";
import { moveEditedText } from "../../../sync/queries/edited-texts.ts";
import type { FsMove } from "../../../types/realtime.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import { movedPath } from "../drive/node-keys.ts";
import { unsavedEditsOf } from "../open-file/unsaved-edits.ts";
import { typedFormId, typedFormsOf } from "../previews/document-typing.ts";
import { fileLocationKey } from "./file-location.ts";
import { newPathOf } from "./moved-file-path.ts";

/** Tabs, pins, uploads and what is not saved go with a file that has moved, also with a folder above it. */
export function followMovedFile(runtime: AppRuntime, move: FsMove) {
  const { tabStores } = runtime.panes;
  const edits = unsavedEditsOf(runtime);
  runInAction(() => {
    for (const { content } of tabStores.flatMap((store) => store.tabsOfType("file"))) {
      const path = newPathOf(content, move);
      if (path === null) continue;
      const { containerId } = move.to;
      const newKey = keyOf(content.spaceId, { containerId, path });
      const oldKey = content.location && fileLocationKey(content.location);
      // Who writes there has another text. This one stays, and its user is asked where to save it.
      const isTaken = oldKey && edits?.get(oldKey) && edits.get(newKey);
      if (!isTaken) content.moveTo(containerId, path);
    }
  });
  // What only leads to the file can wait for its code.
  import("./follow-with-references.ts")
    .then(({ followWithReferences }) => followWithReferences(runtime, move))
    .catch(() => {});
  runtime.drive.tree?.uploads.follow(move);
  // The tabs have taken their edits along, but for those that were not shown yet.
  moveKeptEdits(runtime, move);
}

function keyOf(spaceId: string, place: FsMove["to"]): string {
  return fileLocationKey({ type: "container", spaceId, ...place });
}

function moveKeptEdits(runtime: AppRuntime, { from, to }: FsMove) {
  const { db, space } = runtime;
  const edits = unsavedEditsOf(runtime);
  const spaceId = space.currentSpaceId;
  if (!edits || !spaceId) return;
  const [oldKey, newKey] = [keyOf(spaceId, from), keyOf(spaceId, to)];
  for (const [id, movedId] of moveEntries(edits, oldKey, newKey)) {
    if (db.hasEngine) db.execute(...moveEditedText(id, movedId)).catch(() => {});
  }
  moveEntries(typedFormsOf(runtime), typedFormId(runtime, oldKey), typedFormId(runtime, newKey));
}

/** Answers the new ids by the old ones. Where there is an entry already, neither takes the place of the other. */
function moveEntries<Entry extends object>(
  entries: UnsentEntries<Entry>,
  from: string,
  to: string,
): Map<string, string> {
  const moved = new Map<string, string>();
  for (const id of entries.ids()) {
    const entry = entries.get(id);
    const movedId = movedPath(id, from, to);
    if (!entry || movedId === id || entries.get(movedId)) continue;
    entries.put(movedId, entry);
    entries.remove(id);
    moved.set(id, movedId);
  }
  return moved;
}
