import type { SqlRow } from "#shared/sync/engine.ts";
import type { EntryAddress } from "../files/container-entries.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import type { RowUpload, UploadRules } from "../sync/upload-rules.ts";

/** The folder of a skill goes into the trash with it, and comes back with it. */
export class SkillUploads implements UploadRules {
  /** The skills that the running transaction deletes, with their folders. If that fails, these stay. */
  private deleted: { id: string; folder: EntryAddress }[] = [];

  constructor(private readonly parts: ServiceParts) {
    parts.database.onCommit(() => this.deleteFolders());
    parts.database.onRollback(() => {
      this.deleted = [];
    });
  }

  amend(_upload: RowUpload, after: SqlRow): SqlRow {
    return after;
  }

  follow(uploads: RowUpload[]): void {
    for (const { table, id, before, values } of uploads) {
      if (table !== "skills" || !before || values.deleted_at === undefined) continue;
      const isDeleted = values.deleted_at !== null;
      const folder = this.parts.skills.folderOf(before);
      if (!folder || isDeleted === (before.deleted_at !== null)) continue;
      if (isDeleted) {
        this.deleted.push({ id, folder });
        continue;
      }
      try {
        this.restore(id, folder);
      } catch (error) {
        // The folder may be gone, and the skill is what was asked for.
        if (!(error instanceof Refusal)) throw error;
      }
    }
  }

  private deleteFolders() {
    const { entries, rows, trash } = this.parts;
    const skills = this.deleted;
    this.deleted = [];
    for (const { id, folder } of skills) {
      try {
        const deleted = trash.find(entries.delete(folder));
        // By this time the trash knows it again, and brings it back as it was.
        if (deleted) rows.write("skills", id, { deleted_at: deleted.deletedAt });
      } catch (error) {
        // The skill is gone all the same.
        const { message } = error as Error;
        if (!(error instanceof Refusal)) console.error(`${folder.path} stays: ${message}`);
      }
    }
  }

  private restore(skillId: string, folder: EntryAddress): void {
    const { entries, rows, trash } = this.parts;
    const deleted = trash.newestAt(folder.containerId, folder.path);
    if (!deleted) return;
    // As what went with the folder, it follows that to where there is room now.
    rows.write("skills", skillId, { deleted_at: deleted.deletedAt });
    entries.restore(folder);
  }
}
