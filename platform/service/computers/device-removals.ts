import type { SqlRow } from "#shared/sync/engine.ts";
import type { RowUpload, UploadRules } from "../sync/upload-rules.ts";
import type { Devices } from "./devices.ts";

/** Remembers from which spaces members have removed a device. */
export class DeviceRemovals implements UploadRules {
  constructor(private readonly devices: Devices) {}

  amend(_upload: RowUpload, after: SqlRow): SqlRow {
    return after;
  }

  follow(uploads: RowUpload[]) {
    for (const { table, op, before } of uploads) {
      if (table !== "computer_space_memberships" || op !== "DELETE" || !before) continue;
      this.devices.noteRemoval(String(before.space_id), String(before.computer_id));
    }
  }
}
