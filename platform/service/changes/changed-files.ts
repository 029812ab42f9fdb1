import { createHash } from "node:crypto";
import type { Row } from "#shared/sync/schema.ts";
import type { Database } from "../database.ts";
import type { FilePlace } from "../files/file-place.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";

interface ContainerPlace {
  spaceId: string;
  containerId: string;
  path: string;
}

/** What turns have changed goes along with files that members rename or move, so that an undo finds them. */
export class ChangedFiles {
  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
  ) {}

  /** A file, or a folder with all below it, has moved. */
  move(from: ContainerPlace, to: ContainerPlace): void {
    const oldPath = storedPath(from);
    const { containerId } = to;
    this.database.transaction(() => {
      for (const { id, path, turn_change_id } of this.filesAt(oldPath)) {
        const below = String(path).slice(oldPath.length);
        const newPath = storedPath(to) + below;
        // The same turn may have changed another file that was there.
        if (this.filesAt(newPath).some((file) => file.turn_change_id === turn_change_id)) continue;
        this.database.run("UPDATE snapshots SET path = ?, place = ? WHERE id = ?", [
          newPath,
          JSON.stringify(placeOf({ ...to, path: to.path + below })),
          id,
        ]);
        this.rows.write("turn_change_paths", id, { path: newPath, container_id: containerId });
        this.renewManifest(turn_change_id, newPath);
      }
      this.moveReplaced(from, to);
    });
  }

  private filesAt(path: string): Row<"turn_change_paths">[] {
    // "0" is the character after the slash.
    return this.database.all(
      `SELECT row.id, row.path, row.turn_change_id
       FROM turn_change_paths AS row JOIN snapshots ON snapshots.id = row.id AND snapshots.path = row.path
       WHERE row.path = ? OR (row.path > ? || '/' AND row.path < ? || '0')`,
      [path, path, path],
    ) as Row<"turn_change_paths">[];
  }

  /** Clients keep what they have read of a change until this differs. */
  private renewManifest(id: string | null, path: string) {
    const change = this.rows.read("turn_changes", id);
    if (!change) return;
    const hash = createHash("sha256").update(`${change.manifest_hash}\nmoved\n${path}`);
    this.rows.write("turn_changes", change.id, {
      revision: Number(change.revision) + 1,
      manifest_hash: hash.digest("hex"),
    });
  }

  /** What the redo of an undo puts back. */
  private moveReplaced(from: ContainerPlace, to: ContainerPlace) {
    for (const { place } of this.database.all("SELECT DISTINCT place FROM replaced_files")) {
      const { containerId, path, spaceId } = JSON.parse(String(place)) as FilePlace;
      const isMoved = `${path}/`.startsWith(`${from.path}/`);
      if (spaceId !== from.spaceId || containerId !== from.containerId || !isMoved) continue;
      const newPlace = placeOf({ ...to, path: to.path + path.slice(from.path.length) });
      this.database.run("UPDATE OR REPLACE replaced_files SET place = ? WHERE place = ?", [
        JSON.stringify(newPlace),
        String(place),
      ]);
    }
  }
}

/** As the rows of changes name files of containers. */
function storedPath({ spaceId, containerId, path }: ContainerPlace): string {
  return `${spaceId}/${containerId}/${path}`;
}

/** Places are compared as JSON, so their fields have one order. */
function placeOf({ spaceId, containerId, path }: ContainerPlace): FilePlace {
  return { spaceId, containerId, computerId: null, path };
}
