import type { SqlRow } from "#shared/sync/engine.ts";
import type { TableName } from "#shared/sync/schema.ts";
import type { RowUpload, UploadRules } from "../sync/upload-rules.ts";
import type { Devices } from "./devices.ts";

const tablesOfBrowsers: readonly TableName[] = ["browser_sessions", "browser_tabs"];

/** By these columns an item is a folder of a device. */
const folderColumns = ["computer_id", "mount_path"];

/** What members may tell of devices. By their rows others open shells and files there, and know which site asks them. */
export class DeviceUploads implements UploadRules {
  constructor(private readonly devices: Devices) {}

  refuse({ table, madeBy, before }: RowUpload, after: SqlRow): string | null {
    const isFolder = folderColumns.some((name) => after[name] && after[name] !== before?.[name]);
    const isOfDevice = table === "terminal_sessions" || (table === "drive_items" && isFolder);
    if (!isOfDevice || this.areOwn(madeBy, [before ?? after, after])) return null;
    return "Only the user of a device can add its folders and terminals.";
  }

  /** Pages also write rows of browsers that the service has made already. */
  amend({ table, madeBy, before }: RowUpload, after: SqlRow): SqlRow | "ignore" {
    if (!tablesOfBrowsers.includes(table)) return after;
    return this.areOwn(madeBy, [before ?? after, after]) ? after : "ignore";
  }

  /** Remembers from which spaces members have removed a device. */
  follow(uploads: RowUpload[]) {
    for (const { table, op, before } of uploads) {
      if (table !== "computer_space_memberships" || op !== "DELETE" || !before) continue;
      this.devices.noteRemoval(String(before.space_id), String(before.computer_id));
    }
  }

  /** What lies on another's device can't be led to an own one either: people would type and write there. */
  private areOwn(identity: string, rows: SqlRow[]): boolean {
    return rows.every(({ computer_id }) => this.devices.isOf(identity, String(computer_id)));
  }
}
