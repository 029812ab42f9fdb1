import { computed } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectDriveItems } from "../../../sync/queries/drive.ts";
import { selectSkills } from "../../../sync/queries/skills.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { namesById, SpaceRows } from "../../ground/sync/space-rows.ts";

/** The items and skills of the open space, as their rows are. */
export class DriveData {
  private readonly items: SpaceRows;
  private readonly skills: SpaceRows;

  constructor(runtime: AppRuntime) {
    this.items = new SpaceRows(runtime, selectDriveItems);
    this.skills = new SpaceRows(runtime, selectSkills);
  }

  close() {
    this.items.close();
    this.skills.close();
  }

  /** Whether the items have been read once. */
  get isRead(): boolean {
    return this.items.isRead;
  }

  whenRead(): Promise<void> {
    return this.items.whenRead();
  }

  /** Without connected accounts, which have no path. */
  @computed get activeRawRows(): readonly SqlRow[] {
    return this.items.rows.filter((row) => !row.deleted_at && row.path !== "");
  }

  @computed get trashedRawRows(): readonly SqlRow[] {
    return this.items.rows.filter((row) => row.deleted_at);
  }

  /** Mounted folders with git. One that is still being cloned has no branch. */
  @computed get repositoryRows(): readonly SqlRow[] {
    return this.activeRawRows.filter(({ branch, type }) => type === "mount" && branch);
  }

  @computed get driveItemNameMap(): ReadonlyMap<string, string> {
    return namesById(this.activeRawRows);
  }

  /** The icons of apps, by the id of their item. Those in the trash keep theirs. */
  @computed get driveItemIconMap(): ReadonlyMap<string, string> {
    return namesById(this.items.rows, "app_icon_url");
  }

  get skillRows(): readonly SqlRow[] {
    return this.skills.rows;
  }

  get skillNameMap(): ReadonlyMap<string, string> {
    return this.skills.names;
  }
}
