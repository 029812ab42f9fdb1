import { t } from "@lingui/core/macro";
import { observable, runInAction } from "mobx";
import { driveSortKey, parentPathOf } from "../../../../sync/drive-item-paths.ts";
import type { SqlExecutor } from "../../../../sync/engine.ts";
import { selectDriveItemPlaces } from "../../../../sync/queries/drive.ts";
import { changeDriveItems } from "../../../../sync/queries/drive-changes.ts";
import { selectWaitingRows } from "../../../../sync/queries/upload-queue.ts";
import { toError } from "../../../../to-error.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { createSqlWriter } from "../../../ground/db/sql-writer.ts";
import { uploadPatienceMs, waitWhileUploading } from "../../../ground/db/while-uploading.ts";
import { withAppName } from "../../../workspace/tabs/pins/pinned-item.ts";
import { refusedRequests } from "../changes/refused-requests.ts";
import { takenText } from "../changes/taken-names.ts";
import { joinFsPath, normalizeFsPath, splitFsPath } from "../node-keys.ts";
import type { RowWarning } from "../tree/row-warning.ts";
import { type ItemPlace, ItemPlaces } from "./item-places.ts";

/** A slow line needs more time for a single change. */
const slowLineMs = 10_000;

/**
 * Changes the items of the open space. They are synced rows, so a change holds at once, without a network
 * too, and takes along what lies below. Nothing here fails: a toast, or a warning below the row, tells what
 * can't be.
 */
export class DriveItemChanges {
  /** The items that are being deleted for good; their rows go when the service has done so. */
  readonly leavingIds = observable.set<string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly warning: RowWarning,
  ) {}

  /** A folder with a free name; the empty path is the top. */
  createFolder(folderPath: string): Promise<{ id: string; name: string } | null> {
    return this.change(async (places, transaction) => {
      const path = places.freePath(joinFsPath(normalizeFsPath(folderPath), t`New Folder`));
      const writer = createSqlWriter((sql, params) => transaction.execute(sql, params));
      const id = crypto.randomUUID();
      const name = splitFsPath(path).entryName;
      await writer.dbInsert("drive_items", {
        id,
        space_id: this.runtime.space.currentSpaceId,
        name,
        type: "folder",
        path,
        parent_path: parentPathOf(path),
        sort_key: driveSortKey("folder", path),
      });
      return { id, name };
    });
  }

  /** Answers whether it has the name now. */
  async rename(id: string, name: string): Promise<boolean> {
    const isTaken = await this.change((places) => {
      const [item] = places.withIds([id]);
      if (!item) return false;
      // An app keeps its path under any name.
      if (item.type !== "app") {
        const path = joinFsPath(splitFsPath(item.path).dirPath, name);
        if (path !== item.path && places.isTaken(path)) return true;
        places.move(item, path);
      }
      places.rename(item, name);
      return false;
    });
    if (isTaken) this.warning.show(id, t`Name already exists`);
    if (isTaken !== false) return false;
    this.runtime.panes.sidebarPins.renew((pin) => withAppName(pin, id, name));
    return true;
  }

  /** Into a folder; the empty path is the top. Those whose name is taken there stay where they are. */
  async move(ids: readonly string[], folderPath: string): Promise<void> {
    const folder = normalizeFsPath(folderPath);
    const refused = await this.change((places) => {
      const items = places.withIds(ids).filter(({ deletedAt }) => deletedAt === null);
      const paths = new Set(items.map(({ path }) => path));
      // What lies in another one of them goes with that.
      const outermost = items.filter(({ path }) => !isBelowAny(path, paths));
      return outermost.filter((item) => {
        const path = joinFsPath(folder, item.name.replaceAll("/", "-"));
        const isInItself = `${folder}/`.startsWith(`${item.path}/`);
        if (path === item.path || isInItself) return false;
        if (places.isTaken(path)) return true;
        places.move(item, path);
        return false;
      });
    });
    if (refused && refused.length > 0)
      this.runtime.toast.error(takenText(refused.map(({ name }) => name)));
  }

  /** Puts them into the trash, from which one "Undo" brings all of them back. */
  async delete(ids: readonly string[]): Promise<void> {
    const now = Date.now();
    const deleted = await this.change((places) =>
      places.withIds(ids).filter((item) => {
        if (item.deletedAt !== null) return false;
        places.delete(item, now);
        return true;
      }),
    );
    const [first] = deleted ?? [];
    if (!deleted || !first) return;
    const count = deleted.length;
    const deletedIds = deleted.map(({ id }) => id);
    const { currentSpaceId } = this.runtime.space;
    this.runtime.toast.undo(
      count === 1 ? t`Deleted "${{ name: first.name }}"` : t`Deleted ${count} items`,
      () => void this.bringBack(deletedIds, currentSpaceId),
    );
  }

  /** Answers the names of those that are back. */
  async restore(ids: readonly string[]): Promise<string[]> {
    const restored = await this.bringBack(ids);
    return (restored ?? []).map(({ name }) => name);
  }

  /** Only the service can do that, so without it they stay in the trash. Answers whether all are gone. */
  async deletePermanently(ids: readonly string[]): Promise<boolean> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return true;
    const asked = ids.filter((id) => !this.leavingIds.has(id));
    runInAction(() => {
      for (const id of asked) this.leavingIds.add(id);
    });
    await this.waitForUpload(asked);
    const refused = await refusedRequests(asked, (id) =>
      new DriveApi(api).driveDeletePermanently(spaceId, id),
    );
    runInAction(() => {
      for (const id of refused.keys()) this.leavingIds.delete(id);
    });
    return refused.size === 0;
  }

  /** The service deletes only what it knows to be in the trash, which it may not have heard yet. */
  private async waitForUpload(ids: readonly string[]) {
    const { db, server } = this.runtime;
    const countLeft = async () => {
      const waiting = await db.getAll(...selectWaitingRows());
      return waiting.some(({ id }) => ids.includes(String(id))) ? waiting.length : 0;
    };
    // Who waits for a service that can't be reached is soon told.
    await waitWhileUploading(this.runtime, countLeft, () =>
      server.reachable ? slowLineMs : uploadPatienceMs,
    );
  }

  private bringBack(ids: readonly string[], spaceId?: string | null): Promise<ItemPlace[] | null> {
    return this.change(
      (places) =>
        places.withIds(ids).filter((item) => {
          // It may have come back with its folder.
          if (item.deletedAt === null) return false;
          places.restore(item);
          return true;
        }),
      spaceId,
    );
  }

  /** Writes all that becomes of a plan, or nothing. Answers null when that fails. */
  private async change<Answer>(
    plan: (places: ItemPlaces, transaction: SqlExecutor) => Answer | Promise<Answer>,
    spaceId = this.runtime.space.currentSpaceId,
  ): Promise<Answer | null> {
    const { db, toast } = this.runtime;
    if (!spaceId) return null;
    try {
      return await db.writeTransaction(async (transaction) => {
        const rows = await transaction.getAll(...selectDriveItemPlaces(spaceId));
        const places = new ItemPlaces(rows);
        const answer = await plan(places, transaction);
        if (places.changed.size > 0) {
          await transaction.execute(...changeDriveItems(places.changed, Date.now()));
        }
        return answer;
      });
    } catch (error) {
      toast.error(toError(error).message);
      return null;
    }
  }
}

function isBelowAny(path: string, folders: ReadonlySet<string>): boolean {
  let { dirPath } = splitFsPath(path);
  while (dirPath && !folders.has(dirPath)) dirPath = splitFsPath(dirPath).dirPath;
  return dirPath !== "";
}
