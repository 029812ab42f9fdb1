import type { SqlRow } from "#shared/sync/engine.ts";
import type { Database } from "../database.ts";
import type { RowUpload, UploadRules } from "../sync/upload-rules.ts";

/** Remembers from which spaces members have removed a device, which else would be back as soon as its program says hello. */
export class DeviceRemovals implements UploadRules {
  constructor(private readonly database: Database) {}

  amend(_upload: RowUpload, after: SqlRow): SqlRow {
    return after;
  }

  follow(uploads: RowUpload[]) {
    for (const { table, op, before } of uploads) {
      if (table !== "computer_space_memberships" || op !== "DELETE" || !before) continue;
      const ids = [String(before.space_id), String(before.computer_id)];
      this.database.run("INSERT OR IGNORE INTO removed_devices VALUES (?, ?)", ids);
    }
  }
}
