import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";
import type { RowUpload, UploadRules } from "../sync/upload-rules.ts";
import { endShell } from "./computer-shells.ts";
import { obstacleToCaller } from "./current-caller.ts";

type Parts = Parameters<typeof endShell>[0] & Pick<ServiceParts, "liveDesktops">;

/** Ends shells and live desktops whose rows members delete. A page that is offline has no other way to ask for it. */
export class SessionRemovals implements UploadRules {
  constructor(private readonly parts: Parts) {}

  amend(_upload: RowUpload, after: SqlRow): SqlRow {
    return after;
  }

  follow(uploads: RowUpload[]) {
    if (obstacleToCaller()) return;
    for (const { table, id, op, before, madeBy } of uploads) {
      if (op !== "DELETE" || !before) continue;
      const spaceId = String(before.space_id);
      if (table === "terminal_sessions") endShell(this.parts, spaceId, id, madeBy).catch(() => {});
      if (table === "live_sessions") this.parts.liveDesktops.end(spaceId, id);
    }
  }
}
