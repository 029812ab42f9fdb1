import type { SqlRow } from "../../../sync/engine.ts";
import { fsNodeKey, splitFsPath } from "./node-keys.ts";

/** The keys of the directories that hold a skill of the drive. */
export function skillFolderKeys(skillRows: readonly SqlRow[]): ReadonlySet<string> {
  return new Set(
    skillRows.map(({ container_drive_item_id, file_path }) =>
      fsNodeKey(String(container_drive_item_id), splitFsPath(String(file_path ?? "")).dirPath),
    ),
  );
}
