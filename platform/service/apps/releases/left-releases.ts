/*
 * Watches for apps whose row in `drive_items` is deleted, then clears away the other rows and the
 * folder that belong to them. Each pass asks the database which published apps have no item left,
 * so the same code serves a fresh deletion and the start of the service. For one app the rows go
 * first, then `releasedApps` follows, then the files.
 */
import type { TableName } from "#shared/sync/schema.ts";
import { clearFolder } from "../../files/clear-folder.ts";
import type { ServiceParts } from "../../parts.ts";

type Parts = Pick<ServiceParts, "database" | "releasedApps" | "releaseFolders" | "rows">;

const ownTables = ["app_domains", "app_runtimes", "deploy_jobs", "process_runs"] as const;

/**
 * An app in the trash still has its row in `drive_items`, so it stays.
 */
const left = `SELECT item_id, app_id FROM published_apps
  WHERE item_id NOT IN (SELECT id FROM drive_items)`;

/** Removes what was published of apps that are gone for good. */
export class LeftReleases {
  constructor(private readonly parts: Parts) {}

  start(): void {
    this.parts.rows.onCommitted(
      (write) => write?.table === "drive_items" && !write.after && write.before?.type === "app",
      () => queueMicrotask(() => this.removeAll()),
    );
    // A service that was killed may have left some behind.
    this.removeAll();
  }

  private removeAll() {
    const { database } = this.parts;
    for (const { item_id, app_id } of database.all(left)) {
      void this.remove(String(item_id), String(app_id));
    }
  }

  private async remove(itemId: string, appId: string) {
    const { database, releasedApps, releaseFolders, rows } = this.parts;
    // This runs before the first `await`, so a second pass queued by the same commit no longer
    // finds the app.
    database.transaction(() => {
      for (const table of ownTables) this.removeRows(table, itemId);
      rows.write("apps", appId, null);
      database.run("DELETE FROM published_apps WHERE item_id = ?", [itemId]);
    });
    await releasedApps.follow();
    await clearFolder(releaseFolders.ofApp(itemId)).catch((error: Error) => {
      console.error(`The files of a deleted app can't be removed: ${error.message}`);
    });
  }

  private removeRows(table: TableName, itemId: string) {
    const { database, rows } = this.parts;
    const sql = `SELECT id FROM ${table} WHERE drive_item_id = ?`;
    for (const { id } of database.all(sql, [itemId])) rows.write(table, String(id), null);
  }
}
