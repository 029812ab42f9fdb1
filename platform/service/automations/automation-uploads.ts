import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";
import type { RowUpload, UploadRules } from "../sync/upload-rules.ts";
import { changedAutomation } from "./changed-automation.ts";

/** What follows for automations when clients upload them, and agents. */
export class AutomationUploads implements UploadRules {
  constructor(private readonly parts: ServiceParts) {}

  /** Else a member could have a prompt run as whoever is just changing its schedule. */
  refuse(upload: RowUpload, after: SqlRow): string | null {
    const { before, madeBy, previous } = upload;
    if (upload.table !== "automations" || !before || before.user_id === madeBy) return null;
    const { config, user_id } = this.amend(upload, after);
    const hasSeenPrompt = config !== before.config || config === previous?.config;
    if (user_id !== madeBy || hasSeenPrompt) return null;
    return "This automation has a new prompt. Look at it first";
  }

  amend({ table, before, madeBy }: RowUpload, after: SqlRow): SqlRow {
    if (table !== "automations" || !before) return after;
    return changedAutomation({ userId: madeBy, before, after, now: this.parts.clock.now() });
  }

  /** No page would list those of a deleted teammate. */
  follow(uploads: RowUpload[]): void {
    const { database, rows } = this.parts;
    for (const { table, id, values } of uploads) {
      if (table !== "agents" || !values.deleted_at) continue;
      const automations = database.all("SELECT id FROM automations WHERE agent_id = ?", [id]);
      for (const automation of automations) rows.write("automations", String(automation.id), null);
    }
  }
}
