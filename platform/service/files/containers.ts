import { existsSync, mkdirSync, readdirSync, realpathSync } from "node:fs";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { driveSortKey } from "#shared/sync/drive-item-paths.ts";
import { idOfEarlierName } from "#shared/sync/earlier-containers.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import { firstFreeName } from "#shared/sync/free-name.ts";
import type { Row } from "#shared/sync/schema.ts";
import { computerOffline } from "#shared/types/failure-codes.ts";
import { obstacleToCaller } from "../computers/current-caller.ts";
import { isAccount } from "../connections/is-account.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import { Refusal } from "../refusal.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";
import { entryAt, folderName, followPath, namesInPath } from "./disk-paths.ts";
import type { StagedWrites } from "./staged-writes.ts";

/** The agent writes here when a call names no container. Older links and changes call it so too. */
const mainContainer = "main";

const storageName = "Files";

/** The folder with the disks of the computers that the service plays. */
const computers = "computers";

/** A drive item that holds files. */
export interface Container {
  id: string;
  spaceId: string;
  name: string;
  branch: string;
  /** Null while its computer is offline. */
  folder: string | null;
  /** What links call it: its id, and an earlier name if it had one. */
  names: string[];
}

/** Knows the containers of each space, and where on the disk they lie. */
export class Containers {
  private readonly dataFolder: string;

  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly clock: Clock,
    private readonly staged: StagedWrites,
    dataFolder: string,
  ) {
    this.dataFolder = resolve(dataFolder);
  }

  /** Null for one that is not of the space. */
  find(spaceId: string, containerId: string): Container | null {
    return (
      this.read(spaceId, containerId) ?? this.read(spaceId, idOfEarlierName(spaceId, containerId))
    );
  }

  /** For whoever needs its files now. */
  reach(
    spaceId: string,
    containerId: string,
    refusal = "There is no such container in this space.",
  ): Container & { folder: string } {
    const container = this.find(spaceId, containerId);
    if (!container) throw new Refusal(404, refusal);
    const { folder, id } = container;
    if (!folder && this.rows.read("drive_items", id)?.mount_path) {
      throw new Refusal(409, "This does not work yet with a folder that lies on a device.");
    }
    if (!folder) throw new Refusal(503, computerOffline);
    return { ...container, folder };
  }

  ofSpace(spaceId: string): Container[] {
    const sql = "SELECT id FROM drive_items WHERE space_id = ? AND deleted_at IS NULL ORDER BY id";
    const ids = this.database.all(sql, [spaceId]).map(({ id }) => String(id));
    return ids.flatMap((id) => this.read(spaceId, id) ?? []);
  }

  /** The containers of all spaces. */
  all(): Container[] {
    const spaces = this.database.all("SELECT id FROM spaces WHERE deleted_at IS NULL ORDER BY id");
    return spaces.flatMap(({ id }) => this.ofSpace(String(id)));
  }

  /** The storage that every space has. */
  main(spaceId: string): Container {
    const id = idOfEarlierName(spaceId, mainContainer);
    if (!this.rows.read("drive_items", id)) this.addMain(spaceId, id);
    return this.read(spaceId, id) as Container;
  }

  /** For files of earlier versions, whose containers could have any name, or be folders of the drive. */
  adopt(spaceId: string, earlierName: string): Container {
    const folder = this.rows.read("drive_items", earlierName);
    if (folder?.space_id === spaceId && folder.type === "folder") {
      this.rows.write("drive_items", earlierName, { type: "storage" });
    }
    const known = this.find(spaceId, earlierName);
    if (known?.folder) return known;
    const id = idOfEarlierName(spaceId, earlierName);
    if (!this.read(spaceId, id)) this.addStorage(spaceId, id, earlierName);
    return this.read(spaceId, id) as Container;
  }

  /** Spaces from before there was a main storage get theirs. */
  addMissing(): void {
    const spaces = this.database.all("SELECT id FROM spaces WHERE deleted_at IS NULL");
    this.database.transaction(() => {
      for (const { id } of spaces) this.main(String(id));
    });
  }

  /** Its checkout on a computer stays. */
  removeFiles(containerId: string): void {
    this.staged.removeAll(this.ownFolder(containerId));
  }

  /** The disk of a computer that belongs to the service. Each space has a part of it. */
  computerHome(computerId: string): string {
    return join(this.dataFolder, computers, folderName(computerId));
  }

  /** What a space has on the disks of these computers. */
  removeDisksOf(spaceId: string): void {
    const folder = join(this.dataFolder, computers);
    const ids = existsSync(folder) ? readdirSync(folder) : [];
    for (const id of ids) this.staged.removeAll(join(folder, id, folderName(spaceId)));
  }

  /** The part of a space of the disk of a computer that the service plays. */
  computerFolder(computerId: string, spaceId: string): string {
    return made(this.diskOf(computerId, spaceId));
  }

  /**
   * What lies in a checkout's ".git" only git changes. The settings there name programs that git runs, so whoever
   * wrote them would have a shell on the machine of the service. The files of an app are code that runs there too: they
   * are for those who may reach computers.
   */
  refuseChange(path: string): void {
    const names = this.namesOnDisk(path);
    if (!names) return;
    if (names.some(isOfGit)) throw new Refusal(403, "Only git may change this.");
    const obstacle = obstacleToCaller();
    if (obstacle && this.isInApp(path)) throw new Refusal(403, obstacle);
  }

  /**
   * The same for what lies in a `tree` that goes to the disk of a computer. Who may reach computers brings whole projects
   * there. Of the disks themselves all may be moved.
   *
   * @param source is null for what comes from a device.
   */
  refuseForeignGit(tree: string, source: string | null, target: string): void {
    const obstacle = obstacleToCaller();
    if (!obstacle || !this.namesOnDisk(target)) return;
    if (source && this.namesOnDisk(source)) return;
    if (!entryAt(tree)?.isDirectory()) return;
    const entries = readdirSync(tree, { recursive: true, withFileTypes: true });
    const found = entries.find(({ name }) => isOfGit(name));
    if (!found) return;
    const path = relative(tree, join(found.parentPath, found.name));
    throw new Refusal(403, `"${path}" can't come here. ${obstacle}`);
  }

  /** Null for what lies on no disk of a computer. */
  private namesOnDisk(path: string): string[] | null {
    const names = relative(join(realpathSync(this.dataFolder), computers), path).split(sep);
    return names[0] === ".." ? null : names;
  }

  private isInApp(path: string): boolean {
    const sql = "SELECT checkout_path FROM drive_items WHERE type = 'app' AND checkout_path <> ''";
    return this.database.all(sql).some(({ checkout_path }) => {
      const folder = followPath(String(checkout_path), []);
      return folder !== null && `${path}${sep}`.startsWith(folder + sep);
    });
  }

  private addMain(spaceId: string, id: string) {
    const now = this.clock.now();
    const times = { created_at: now, updated_at: now };
    this.database.transaction(() => {
      this.rows.write("storages", id, {
        space_id: spaceId,
        provider: "tigris",
        managed: 1,
        ...times,
      });
      this.addStorage(spaceId, id, storageName, id);
    });
  }

  private addStorage(spaceId: string, id: string, wishedName: string, storage_id?: string) {
    const now = this.clock.now();
    const name = this.freeName(spaceId, wishedName);
    this.rows.write("drive_items", id, {
      space_id: spaceId,
      name,
      type: "storage",
      path: name,
      parent_path: "",
      sort_key: driveSortKey("storage", name),
      created_at: now,
      updated_at: now,
      ...(storage_id && { storage_id }),
    });
  }

  private freeName(spaceId: string, wished: string): string {
    const sql = "SELECT path FROM drive_items WHERE space_id = ? AND deleted_at IS NULL";
    const taken = new Set(this.database.all(sql, [spaceId]).map(({ path }) => path));
    return firstFreeName(wished, (name) => taken.has(name));
  }

  private read(spaceId: string, id: string): Container | null {
    const item = this.rows.read("drive_items", id);
    const type = item?.type ?? "";
    if (!item || item.space_id !== spaceId || isAccount(item)) return null;
    if (!["app", "mount", "storage"].includes(type)) return null;
    const ownBranch = type === "storage" ? "" : (item.branch ?? "");
    const branch = ownBranch || (type === "app" ? "main" : "");
    const isMain = id === idOfEarlierName(spaceId, mainContainer);
    return {
      id,
      spaceId,
      name: item.name ?? "",
      branch,
      folder: this.folderOf(item),
      names: isMain ? [id, mainContainer] : [id],
    };
  }

  private folderOf(item: Row<"drive_items">): string | null {
    const isMount = item.type === "mount";
    const computer = this.rows.read("computers", item.checkout_computer_id);
    if (isMount && (item.mount_path || computer?.connection_state === "offline")) return null;
    const checkout = this.checkoutOf(item);
    if (checkout || isMount) return checkout;
    return made(this.ownFolder(item.id));
  }

  /**
   * Where the checkout of an item lies, whether or not its computer is online. Any member can write its columns, so
   * they lead to nothing but their space's part of the disk.
   */
  checkoutOf({ checkout_computer_id, checkout_path, space_id }: SqlRow): string | null {
    if (!checkout_computer_id || !isAbsolute(String(checkout_path))) return null;
    const disk = this.diskOf(String(checkout_computer_id), String(space_id));
    const names = namesInPath(relative(disk, String(checkout_path)));
    return names?.length ? followPath(disk, names) : null;
  }

  /** What the row of an item should say of its checkout: the data folder may lie elsewhere than when it was written. */
  checkoutPathOf({ checkout_computer_id, checkout_path, space_id }: SqlRow): string {
    const disk = this.diskOf(String(checkout_computer_id), String(space_id));
    const path = String(checkout_path);
    const at = path.lastIndexOf(`${disk.slice(this.dataFolder.length)}/`);
    return at < 0 ? path : this.dataFolder + path.slice(at);
  }

  private ownFolder(containerId: string): string {
    return join(this.dataFolder, "files", folderName(containerId));
  }

  private diskOf(computerId: string, spaceId: string): string {
    return join(this.computerHome(computerId), folderName(spaceId));
  }
}

function isOfGit(name: string): boolean {
  return name.toLowerCase() === ".git";
}

function made(folder: string): string {
  mkdirSync(folder, { recursive: true });
  return folder;
}
