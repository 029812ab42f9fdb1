import type { SqlRow } from "#shared/sync/engine.ts";
import { parseFrontmatter } from "#shared/sync/frontmatter.ts";
import { MAX_NAME_LENGTH } from "#shared/types/typed-name.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";

const maxDescriptionLength = 10_000;

interface Place {
  containerId: string;
  path: string;
}

/** Keeps the rows of skills in step with their files, which members change like any other. */
export class SkillRows {
  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly clock: Clock,
  ) {}

  /** A file has this content now. That of a skill says what lists and searches show of it. */
  read({ containerId, path }: Place, content: Uint8Array): void {
    const [skill] = this.skillsAt({ containerId, path }, null);
    if (skill?.file_path !== path) return;
    const { fields } = parseFrontmatter(new TextDecoder().decode(content));
    const fieldNamed = (key: string) => fields.find((field) => field.key === key)?.value ?? "";
    // The file keeps what is longer.
    const values: SqlRow = {
      description: fieldNamed("description").slice(0, maxDescriptionLength),
      always_active: Number(fieldNamed("alwaysActive").trim().toLowerCase() === "true"),
    };
    const name = fieldNamed("name").trim().slice(0, MAX_NAME_LENGTH);
    if (name) values.name = name;
    this.write(skill, values);
  }

  /** A file or folder has moved. */
  move(from: Place, to: Place): void {
    for (const skill of this.skillsAt(from, null)) {
      this.write(skill, placeAfter(skill, from, to));
    }
  }

  delete(place: Place, deletedAt: number): void {
    for (const skill of this.skillsAt(place, null)) {
      this.write(skill, { deleted_at: deletedAt });
    }
  }

  /** What was deleted at `deletedAt` lies at `to` now. */
  restore(from: Place, to: Place, deletedAt: number): void {
    for (const skill of this.skillsAt(from, deletedAt)) {
      this.write(skill, { ...placeAfter(skill, from, to), deleted_at: null });
    }
  }

  private skillsAt({ containerId, path }: Place, deletedAt: number | null): SqlRow[] {
    // "0" is the character after the slash.
    return this.database.all(
      `SELECT id, file_path FROM skills WHERE container_drive_item_id = ? AND deleted_at IS ?
         AND (file_path = ? OR (file_path > ? || '/' AND file_path < ? || '0'))`,
      [containerId, deletedAt, path, path, path],
    ) as SqlRow[];
  }

  private write({ id }: SqlRow, values: SqlRow) {
    this.rows.write("skills", String(id), { ...values, updated_at: this.clock.now() });
  }
}

function placeAfter({ file_path }: SqlRow, from: Place, to: Place): SqlRow {
  const path = to.path + String(file_path).slice(from.path.length);
  return { container_drive_item_id: to.containerId, file_path: path };
}
