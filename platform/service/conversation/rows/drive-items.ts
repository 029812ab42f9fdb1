import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import { driveSortKey } from "#shared/sync/drive-item-paths.ts";
import type { ServiceParts } from "../../parts.ts";
import type { UserMessage } from "./message-rows.ts";

export function driveItemId(spaceId: string, name: string): string {
  return deterministicUuid(spaceId, name);
}

/** Puts an item at the top of the drive of a message's space, in place of the one that it put there before. */
export function writeDriveItem(
  { driveItems, rows }: Pick<ServiceParts, "driveItems" | "rows">,
  { spaceId, userId }: UserMessage,
  { name, type }: { name: string; type: string },
  now: number,
): void {
  const id = driveItemId(spaceId, name);
  driveItems.write(rows.read("drive_items", id), {
    id,
    space_id: spaceId,
    name,
    type,
    path: name,
    parent_path: "",
    sort_key: driveSortKey(type, name),
    created_by: userId,
    created_at: now,
    updated_at: now,
    deleted_at: null,
  });
}
