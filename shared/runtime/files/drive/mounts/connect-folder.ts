/*
 * Adds a drive item of type "mount" that points to a local folder, then selects it in the tree.
 * The name is chosen from places read in the same transaction as the insert, so both go by the
 * same state of the drive.
 */
import { t } from "@lingui/core/macro";
import { driveSortKey, parentPathOf } from "../../../../sync/drive-item-paths.ts";
import { selectDriveItemPlaces } from "../../../../sync/queries/drive.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { createSqlWriter } from "../../../ground/db/sql-writer.ts";
import { ItemPlaces } from "../items/item-places.ts";

/** Puts a folder of this device into the drive of the open space. Its files stay where they are. */
export async function connectFolder(runtime: AppRuntime, mountPath: string): Promise<void> {
  const { computer, db, drive, space } = runtime;
  const id = crypto.randomUUID();
  const spaceId = space.currentSpaceId;
  // No open space, a failed lookup and a null id all come out falsy and end in the one error
  // below, before anything is written.
  const computerId = spaceId && (await computer.getDeviceComputerId(spaceId).catch(() => null));
  if (!computerId) {
    throw new Error(
      t`Could not add this local folder. Connect this computer first, then try again.`,
    );
  }
  await db.writeTransaction(async (transaction) => {
    const places = new ItemPlaces(await transaction.getAll(...selectDriveItemPlaces(spaceId)));
    // Splits at both kinds of slash, so "C:\notes" gives "notes". A path such as "/" leaves an
    // empty name and gets the fallback.
    const name = freeName(mountPath.split(/[/\\]/).at(-1) || t`Folder`, places);
    const writer = createSqlWriter((sql, params) => transaction.execute(sql, params));
    await writer.dbInsert("drive_items", {
      id,
      space_id: spaceId,
      name,
      type: "mount",
      path: name,
      parent_path: parentPathOf(name),
      sort_key: driveSortKey("mount", name),
      mount_path: mountPath,
      computer_id: computerId,
    });
  });
  // Only after the transaction is through, when the item exists; there may be no tree.
  drive.tree?.selection.show(id);
}

function freeName(name: string, places: ItemPlaces): string {
  let free = name;
  // With "notes" and "notes (2)" taken, this stops at "notes (3)".
  for (let number = 2; places.isTaken(free); number++) free = `${name} (${number})`;
  return free;
}
