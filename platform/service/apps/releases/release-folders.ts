import { constants, existsSync, lstatSync, mkdirSync, readdirSync, renameSync } from "node:fs";
import { cp } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { flushFolder } from "#shared/device/flushed-files.ts";
import { graceMs } from "#shared/device/process-guard.ts";
import { folderName } from "../../files/disk-paths.ts";
import { requireRoom } from "../../full-disk.ts";
import type { ServiceParts } from "../../parts.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "dataFolder" | "staged">;

/** Where published apps lie: each has a folder, with one for each release and its home. */
export class ReleaseFolders {
  readonly root: string;
  private handingOut: Promise<void> | null = null;

  constructor(private readonly parts: Parts) {
    this.root = resolve(parts.dataFolder, "releases");
  }

  ofApp(itemId: string): string {
    return join(this.root, folderName(itemId));
  }

  ofRelease(itemId: string, jobId: string): string {
    return join(this.ofApp(itemId), folderName(jobId));
  }

  /** What the processes of an app write there outlasts its releases. */
  homeOf(itemId: string): string {
    const home = this.ownHome(itemId);
    const sql = "SELECT 1 FROM apps_sharing_home WHERE item_id = ?";
    const isShared = !existsSync(home) && this.parts.database.all(sql, [itemId]).length > 0;
    if (isShared) return this.root;
    try {
      mkdirSync(home, { recursive: true });
    } catch {
      // Its processes tell of a full disk themselves.
    }
    return home;
  }

  /**
   * The home was once the same for all apps: the folder in which they lie. Nobody can tell whose the files there are, so
   * each app gets them all. One that finds no room for that goes on with the shared ones until the next start. Nothing
   * may run of the apps meanwhile.
   */
  handOutHomes(): Promise<void> {
    this.handingOut ??= this.handOut()
      .catch((error: Error) => {
        console.error(`Some published apps still share one home folder: ${error.message}`);
      })
      .finally(() => {
        this.handingOut = null;
      });
    return this.handingOut;
  }

  private async handOut() {
    const { clock, database } = this.parts;
    if (database.all("SELECT 1 FROM apps_sharing_home").length === 0) return;
    if (this.sharedNames().length > 0) {
      // What the last start has left running may write until its time is over.
      await new Promise<void>((resolve) => void clock.after(2 * graceMs, resolve));
      await this.handOutFiles(this.sharedNames());
    }
    database.run("DELETE FROM apps_sharing_home");
  }

  private async handOutFiles(names: string[]) {
    const { database, staged } = this.parts;
    // A deleted space never comes back.
    const sql = `SELECT item_id FROM apps_sharing_home
      JOIN drive_items ON drive_items.id = item_id
      JOIN spaces ON spaces.id = drive_items.space_id AND spaces.deleted_at IS NULL
      ORDER BY item_id`;
    const [heir, ...others] = database.all(sql).map(({ item_id }) => String(item_id));
    for (const itemId of others) {
      await this.copyTo(this.ownHome(itemId), names);
      database.run("DELETE FROM apps_sharing_home WHERE item_id = ?", [itemId]);
    }
    // The last one needs no copy. A start that was cut off here goes on with it.
    if (heir) mkdirSync(this.ownHome(heir), { recursive: true });
    for (const name of names) {
      const shared = join(this.root, name);
      if (heir) renameSync(shared, join(this.ownHome(heir), name));
      else staged.removeAll(shared);
    }
    await flushFolder(this.root);
  }

  private async copyTo(home: string, names: string[]) {
    // The last start may have ended right behind this.
    if (existsSync(home)) return;
    const { staged } = this.parts;
    mkdirSync(dirname(home), { recursive: true });
    const copy = staged.placeFor(home);
    try {
      mkdirSync(copy);
      for (const name of names) {
        await cp(join(this.root, name), join(copy, name), {
          recursive: true,
          verbatimSymlinks: true,
          preserveTimestamps: true,
          mode: constants.COPYFILE_FICLONE,
          filter: (place) => this.canCopy(place),
        });
      }
      await flushFolder(copy);
      renameSync(copy, home);
    } finally {
      await staged.discard(copy);
    }
  }

  /** Not sockets, which processes leave behind when they are killed. */
  private canCopy(place: string): boolean {
    const entry = lstatSync(place);
    requireRoom(this.root, entry.size);
    return entry.isFile() || entry.isDirectory() || entry.isSymbolicLink();
  }

  private sharedNames(): string[] {
    mkdirSync(this.root, { recursive: true });
    const apps = this.parts.database.all("SELECT item_id FROM published_apps");
    const own = new Set(apps.map(({ item_id }) => folderName(String(item_id))));
    return readdirSync(this.root).filter((name) => !own.has(name));
  }

  private ownHome(itemId: string): string {
    return join(this.ofApp(itemId), "home");
  }
}
