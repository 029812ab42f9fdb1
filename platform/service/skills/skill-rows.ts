import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { posix } from "node:path";
import type { SqlRow } from "#shared/sync/engine.ts";
import { parseFrontmatter, withFrontmatterField } from "#shared/sync/frontmatter.ts";
import type { Row } from "#shared/sync/schema.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { Container, Containers } from "../files/containers.ts";
import { followPath, statsAt } from "../files/disk-paths.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";

const maxDescriptionLength = 10_000;

/** Of a space's storage. What lies in it with a file that describes it is a skill. */
export const skillsFolder = "skills";

export const skillFile = "SKILL.md";

const activationKey = "alwaysActive";

interface Place {
  containerId: string;
  path: string;
}

type SpacePlace = Place & { spaceId: string };

/** Keeps the rows of skills in step with their files, which members change like any other. */
export class SkillRows {
  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly containers: Containers,
    private readonly clock: Clock,
  ) {}

  /**
   * A file has this content now, and had another one `before`, if it was there. That of a skill says what lists and
   * searches show of it.
   */
  read(place: SpacePlace, content: Uint8Array, before: Uint8Array | null): void {
    const found = this.skillsAt(place, null).find(({ file_path }) => file_path === place.path);
    const skill = found ?? this.newSkillAt(place);
    if (!skill) return;
    const fieldNamed = fieldsIn(withWholeValues(skillText(content) ?? ""));
    // The file keeps what is longer.
    const values: Partial<Row<"skills">> = {
      description: fieldNamed("description").slice(0, maxDescriptionLength),
    };
    // A command may have written what stood there before, and nobody has chosen it by changing something else.
    const isActive = isAlwaysActive(content);
    if (!before || isActive !== isAlwaysActive(before)) values.always_active = Number(isActive);
    const name = fieldNamed("name").trim().slice(0, maxNameLength);
    if (name) values.name = name;
    this.write(skill, values);
  }

  /**
   * Something new may lie at a place: skills that have no row get one. Commands write there too, and what is always
   * active is in every conversation of all members, so these are not until a member chooses it.
   */
  discover({ id: containerId, folder, spaceId }: Container, path: string): void {
    if (!folder) return;
    for (const filePath of skillFilesAt(folder, path)) {
      const place = { spaceId, containerId, path: filePath };
      const [known] = this.skillsAt(place, null);
      // Earlier versions have taken the sign before the text for all of it.
      const isTold = known && !/^[>|][-+\d]*$/.test(known.description ?? "");
      const file = isTold ? null : followPath(folder, filePath.split("/"));
      if (!file || !statsAt(file)?.isFile()) continue;
      const content = readFileSync(file);
      this.read(place, content, content);
      // Its page shows what the file says.
      if (known || !isAlwaysActive(content)) continue;
      writeFileSync(file, withFrontmatterField(content.toString(), activationKey, "false"));
    }
  }

  /** Whether agents take what lies at this place of the disk, or below it, for a skill or a part of one. */
  areAt(spaceId: string, place: string): boolean {
    const placeOf = (containerId: string, path: string) => {
      const folder = this.containers.find(spaceId, containerId)?.folder;
      return folder ? followPath(folder, path.split("/")) : null;
    };
    // Members may have moved some elsewhere, and links lead anywhere.
    const skills = this.database.all(
      "SELECT container_drive_item_id, file_path FROM skills WHERE space_id = ? AND deleted_at IS NULL",
      [spaceId],
    );
    const places = skills.map(({ container_drive_item_id, file_path }) =>
      placeOf(String(container_drive_item_id), String(file_path)),
    );
    return [placeOf(this.containers.main(spaceId).id, skillsFolder), ...places].some((skill) => {
      return skill !== null && (liesIn(skill, place) || liesIn(place, skill));
    });
  }

  /** Null where a file that describes a skill has other files around it than those of that skill. */
  folderOf({ space_id, container_drive_item_id, file_path }: SqlRow): SpacePlace | null {
    const spaceId = String(space_id);
    const { id: containerId } = this.containers.main(spaceId);
    const path = posix.dirname(String(file_path ?? ""));
    const isOwn = container_drive_item_id === containerId && posix.dirname(path) === skillsFolder;
    return isOwn ? { spaceId, containerId, path } : null;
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
  private newSkillAt({ spaceId, containerId, path }: SpacePlace): { id: string } | null {
    const [folder, name, ...rest] = path.split("/");
    const isSkill = folder === skillsFolder && rest.length === 1 && rest[0] === skillFile;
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
      {
        ...(!deleted && made),
        name: name?.slice(0, maxNameLength) ?? "",
        always_active: 0,
        deleted_at: null,
      },
    );
    return { id };
  }

  private skillsAt({ containerId, path }: Place, deletedAt: number | null): Row<"skills">[] {
    // "0" is the character after the slash.
    return this.database.all(
      `SELECT id, file_path, description FROM skills WHERE container_drive_item_id = ? AND deleted_at IS ?
         AND (file_path = ? OR (file_path > ? || '/' AND file_path < ? || '0'))`,
      [containerId, deletedAt, path, path, path],
    ) as Row<"skills">[];
  }

  private write({ id }: { id: string }, values: Partial<Row<"skills">>) {
    this.rows.write("skills", id, { ...values, updated_at: this.clock.now() });
  }
}

/** What agents read in a file of a skill. Null for a picture or the like, which nobody is shown who has to allow it. */
export function skillText(content: Uint8Array): string | null {
  return content.includes(0) ? null : new TextDecoder().decode(content);
}

/**
 * What agents follow of a skill: its description and its body, as its page shows them. Nobody has read the other lines of
 * its head who has chosen it.
 */
export function shownInstructions(text: string): string {
  const { body, fields, isSupported } = parseFrontmatter(text);
  // Then the page shows all of it.
  if (!isSupported) return text;
  const description = fields.find(({ key }) => key === "description")?.value;
  return description ? `${description}\n\n${body}` : body;
}

function fieldsIn(text: string): (key: string) => string {
  const { fields } = parseFrontmatter(text);
  return (key) => fields.find((field) => field.key === key)?.value ?? "";
}

/** YAML lets a value go on in indented lines, or begin there behind a sign such as ">-". This has it behind its key. */
function withWholeValues(text: string): string {
  const areKeysIndented = /^---\r?\n[ \t]/.test(text);
  if (areKeysIndented) return text;
  return text
    .replace(/\r/g, "")
    .replace(/\n\s*\n/g, "\n")
    .replace(/\n[ \t]+(?=\S)/g, " ")
    .replace(/^([\w-]+: *)[>|][-+\d]* /gm, "$1");
}

function isAlwaysActive(content: Uint8Array): boolean {
  return (
    fieldsIn(skillText(content) ?? "")(activationKey)
      .trim()
      .toLowerCase() === "true"
  );
}

/** Some disks ignore letter case. */
function liesIn(place: string, folder: string): boolean {
  return `${place}/`.toLowerCase().startsWith(`${folder}/`.toLowerCase());
}

function placeAfter({ file_path }: Row<"skills">, from: Place, to: Place): Partial<Row<"skills">> {
  const path = to.path + String(file_path).slice(from.path.length);
  return { container_drive_item_id: to.containerId, file_path: path };
}

/** The files of the skills that have come with a file or folder. Some may not be there. */
function skillFilesAt(root: string, path: string): string[] {
  const [top, name, file, ...rest] = path.split("/");
  // What else changes in the folder of a deleted skill does not bring that back.
  if (top !== skillsFolder || (file ?? skillFile) !== skillFile || rest.length > 0) return [];
  const folder = name ? null : followPath(root, [skillsFolder]);
  const names = folder && statsAt(folder)?.isDirectory() ? readdirSync(folder) : [name ?? ""];
  return names.filter(Boolean).map((one) => posix.join(skillsFolder, one, skillFile));
}
