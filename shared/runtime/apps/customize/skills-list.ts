/*
 * Keeps a live list of the skills of the open space, narrows it by filter and search, and creates,
 * opens and deletes skills. The rows come from a watch that `init` starts and `close` ends, and
 * what is shown is computed from them. Deleting writes to the database and leaves the rows alone
 * until the watch delivers new ones.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { foldLetters } from "../../../fold-letters.ts";
import { textOf } from "../../../json.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectSkills } from "../../../sync/queries/skills.ts";
import type { FileTabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { createSkill } from "../../files/drive/skills/create-skill.ts";
import { DriveApi } from "../../ground/api/drive-api.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { watchUserRows } from "../../ground/sync/watch-user-rows.ts";

/**
 * `containerId` and `filePath` tell where the file lies and are of use only together; with one
 * missing, the skill counts as having no file.
 */
export interface SkillEntry {
  id: string;
  name: string;
  description: string;
  alwaysActive: boolean;
  containerId?: string;
  filePath?: string;
}

/** Of the skills that the agent always follows, or of those that it reads when they fit the task. */
export type SkillFilter = "always" | "conditional";

/** The skills of the open space, as a page lists and changes them. */
export class SkillsList {
  @observable accessor search = "";
  @observable accessor filter: SkillFilter = "always";
  /** Null until they are read. */
  @observableRef private accessor rows: readonly SqlRow[] | null = null;
  /**
   * The creation in progress, which further callers share; null when there is none.
   */
  private creation: Promise<void> | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    // `forget` goes back to null rather than to an empty list, so that `isRead` can tell "not read
    // yet" from "has no skills".
    this.disposers.add(
      watchUserRows(this.runtime, selectSkills, {
        onRows: action((rows) => {
          this.rows = rows;
        }),
        forget: action(() => {
          this.rows = null;
        }),
      }),
    );
  }

  close() {
    this.disposers.dispose();
  }

  get isRead(): boolean {
    return this.rows !== null;
  }

  @computed get allSkills(): readonly SkillEntry[] {
    // An empty name also becomes the label, hence `||`, while a description may stay empty. An
    // `always_active` other than the number 1 makes the skill conditional.
    return (this.rows ?? []).map((row) => ({
      id: String(row.id),
      name: textOf(row.name) || t`Untitled`,
      description: textOf(row.description) ?? "",
      alwaysActive: row.always_active === 1,
      containerId: textOf(row.container_drive_item_id),
      filePath: textOf(row.file_path),
    }));
  }

  get alwaysActiveCount(): number {
    return this.allSkills.filter(({ alwaysActive }) => alwaysActive).length;
  }

  get conditionalCount(): number {
    return this.allSkills.length - this.alwaysActiveCount;
  }

  /** The skills that filter and search leave. */
  @computed get filteredSkills(): readonly SkillEntry[] {
    // Trimming only decides whether there is a search: blanks alone give "", which each text
    // includes. Otherwise the blanks count, so " seat" finds "Books a seat" and two blanks before
    // "seat" do not.
    const text = this.search.trim() && foldLetters(this.search);
    return this.allSkills.filter(
      ({ name, description, alwaysActive }) =>
        alwaysActive === (this.filter === "always") &&
        [name, description].some((part) => foldLetters(part).includes(text)),
    );
  }

  @action setSearch(text: string) {
    this.search = text;
  }

  @action setFilter(filter: SkillFilter) {
    this.filter = filter;
  }

  /** One at a time, however often its button is pressed. */
  createSkill(): Promise<void> {
    // Cleared after a failure too, or no skill could be made from then on. The failure itself
    // still reaches the callers.
    this.creation ??= createSkill(this.runtime).finally(() => (this.creation = null));
    return this.creation;
  }

  /** Opens its file, which is made first where there is none yet. */
  async openSkill(skill: SkillEntry): Promise<void> {
    const { panes, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return;
    const { containerId, filePath } =
      skill.containerId && skill.filePath ? skill : await this.makeFile(spaceId, skill);
    // The space may have changed while the file was made; its tab must not open in another one. A
    // failed `makeFile` ends here as well, without a message.
    if (!containerId || !filePath || space.currentSpaceId !== spaceId) return;
    const config: FileTabConfig = { type: "file", filePath, containerId, spaceId };
    panes.navigation.openResource({ config });
  }

  async deleteSkill(id: string): Promise<void> {
    const { db, toast } = this.runtime;
    // Read before the deletion, after which the row may be gone from the list.
    const name = this.allSkills.find((skill) => skill.id === id)?.name ?? "";
    await db.softDelete("skills", "id = ?", [id]);
    // Handles its own failure with a toast, so the caller can drop the promise. If the deletion
    // itself fails, `deleteSkill` rejects and offers no undo.
    const undo = () =>
      db
        .update("skills", { deleted_at: null }, "id = ?", [id])
        .catch(() => toast.error(t`Undo failed`));
    toast.undo(t`Deleted "${name}"`, () => void undo());
  }

  /**
   * Turns a failure into an entry without a path, which `openSkill` takes as nothing to open.
   */
  private makeFile(spaceId: string, { id, name }: SkillEntry) {
    const drive = new DriveApi(this.runtime.api);
    return drive
      .driveBeginSkill(spaceId, id, name)
      .catch((): Pick<SkillEntry, "containerId" | "filePath"> => ({}));
  }
}
