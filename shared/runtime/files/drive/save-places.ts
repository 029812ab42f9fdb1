import { t } from "@lingui/core/macro";
import { when } from "mobx";
import { firstFreeName } from "../../../sync/free-name.ts";
import { type SavePlace, spaceRootId } from "../../../types/save-place.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type FsPlace, fsNodeKey, joinFsPath, parseFsNodeKey } from "./node-keys.ts";
import type { DriveFlatRow } from "./tree/drive-row.ts";
import type { DriveTree } from "./tree/drive-tree.ts";

/** What is written comes to the rows by way of the database. */
const rowArrivalMs = 1000;

/** The rows of the drive that files can be saved in, with what stands around them. */
export function savePlaces(rows: readonly DriveFlatRow[]): SavePlace[] {
  const places: SavePlace[] = [];
  /** Whether a further sibling stands below, by the depth. */
  const goesOn: boolean[] = [];
  for (const row of rows.toReversed()) {
    const kind = kindOf(row);
    if (!kind) continue;
    const { depth, flags, hasChildren, isExpanded, key, node } = row;
    const lineLevels = Array.from({ length: depth }, (_, level) => !goesOn[level + 1]);
    goesOn.length = depth + 1;
    goesOn[depth] = true;
    places.push({
      id: key,
      name: node.name || t`Untitled`,
      path: kind === "storage" ? "" : node.fullPath,
      depth,
      kind,
      lineLevels,
      hasChildren,
      isExpanded,
      disabled: kind === "app" || kind === "mount",
      holdsFiles: kind === "storage" || flags.isFsEntry,
    });
  }
  return places.reverse();
}

export function fsPlaceOf({ items }: DriveTree, placeId: string): FsPlace | null {
  if (placeId !== spaceRootId) {
    return parseFsNodeKey(placeId) ?? { containerId: placeId, path: "" };
  }
  const storage = items.items.find(({ isManaged }) => isManaged);
  return storage ? { containerId: storage.id, path: "" } : null;
}

/** A folder with a free name. Answers its id among the places; null when nobody can tell which names are free. */
export async function createFolderIn(
  { fs, toast }: AppRuntime,
  tree: DriveTree,
  placeId: string,
): Promise<string | null> {
  const place = fsPlaceOf(tree, placeId);
  if (!place) return null;
  const { containerId, path } = place;
  tree.expansion.expand(path ? placeId : containerId);
  const entries = await fs.readEntries(containerId, path);
  if (!entries) {
    toast.error(t`Couldn't reach storage`);
    return null;
  }
  const taken = new Set(entries.map(({ name }) => name.toLowerCase()));
  const name = firstFreeName(t`New Folder`, (one) => taken.has(one.toLowerCase()));
  await tree.changes.create(containerId, path, name, "dir");
  const id = fsNodeKey(containerId, joinFsPath(path, name));
  await when(() => tree.hasRow(id), { timeout: rowArrivalMs }).catch(() => {});
  return id;
}

/** Null for files, and for what lies in apps and connected folders. */
function kindOf({ flags, node }: DriveFlatRow): SavePlace["kind"] | null {
  const { item, type } = node;
  if (flags.isFsEntry) return flags.isFolder && item.containerType === "storage" ? "folder" : null;
  const isPlace = type === "folder" || type === "app" || type === "storage" || type === "mount";
  return isPlace ? type : null;
}
