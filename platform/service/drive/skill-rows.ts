import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { posix } from "node:path";
import type { SqlRow } from "#shared/sync/engine.ts";
import { parseFrontmatter } from "#shared/sync/frontmatter.ts";
import { MAX_NAME_LENGTH } from "#shared/types/typed-name.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { Container, Containers } from "../files/containers.ts";
import { followPath, statsAt } from "../files/disk-paths.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";

const maxDescriptionLength = 10_000;

/** Of a space's storage. What lies in it with a file that describes it is a skill. */
export const SKILLS_FOLDER = "skills";

const SKILL_FILE = "SKILL.md";

interface Place {
  containerId: string;
  path: string;
}

/** Keeps the rows of skills in step with their files, which members change like any other. */
export class SkillRows {
  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly containers: Containers,
    private readonly clock: Clock,
  ) {}

  /** A file has this content now. That of a skill says what lists and searches show of it. */
  read(place: Place & { spaceId: string }, content: Uint8Array): void {
    const found = this.skillsAt(place, null).find(({ file_path }) => file_path === place.path);
    const skill = found ?? this.newSkillAt(place);
    if (!skill) return;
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

  /** Something new may lie at a place: skills that have no row get one. */
  discover({ id: containerId, folder, spaceId }: Container, path: string): void {
    if (!folder) return;
    for (const filePath of skillFilesAt(folder, path)) {
      const place = { spaceId, containerId, path: filePath };
      const isKnown = this.skillsAt(place, null).length > 0;
      const file = isKnown ? null : followPath(folder, filePath.split("/"));
      if (file && statsAt(file)?.isFile()) this.read(place, readFileSync(file));
    }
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

  /** The skill that was deleted there is itself again. */
  private newSkillAt({ spaceId, containerId, path }: Place & { spaceId: string }): SqlRow | null {
    const [folder, name, ...rest] = path.split("/");
    const isSkill = folder === SKILLS_FOLDER && rest.length === 1 && rest[0] === SKILL_FILE;
    if (!isSkill || containerId !== this.containers.main(spaceId).id) return null;
    const [deleted] = this.database.all(
      `SELECT id FROM skills WHERE container_drive_item_id = ? AND file_path = ?
       ORDER BY deleted_at DESC LIMIT 1`,
      [containerId, path],
    );
    const id = String(deleted?.id ?? randomUUID());
    const place = { container_drive_item_id: containerId, file_path: path };
    const made = { space_id: spaceId, enabled: 1, created_at: this.clock.now(), ...place };
    this.write(
      { id },
      { ...(!deleted && made), name: name?.slice(0, MAX_NAME_LENGTH) ?? "", deleted_at: null },
    );
    return { id };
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

/** The files of the skills that have come with a file or folder. Some may not be there. */
function skillFilesAt(root: string, path: string): string[] {
  const [top, name, file, ...rest] = path.split("/");
  // What else changes in the folder of a deleted skill does not bring that back.
  if (top !== SKILLS_FOLDER || (file ?? SKILL_FILE) !== SKILL_FILE || rest.length > 0) return [];
  const folder = name ? null : followPath(root, [SKILLS_FOLDER]);
  const names = folder && statsAt(folder)?.isDirectory() ? readdirSync(folder) : [name ?? ""];
  return names.filter(Boolean).map((one) => posix.join(SKILLS_FOLDER, one, SKILL_FILE));
}
