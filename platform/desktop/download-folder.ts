import { readdirSync, readlinkSync, renameSync, writeFileSync } from "node:fs";
import { copyFile, link, mkdir, readdir, rm, symlink } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import type { App, SavedFiles } from "./contract.ts";

/** Who looks for a file that was moved finds a link of this name. */
const movedEnding = "-moved";

/** The same once somebody has found it, who may forget it again by a reload. It goes with the end of the program. */
const foundEnding = "-found";

/** What pages save has its id from Chromium. All else is the user's, who may have named a folder of their own for data. */
const ownName = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}(\.crdownload|-file|-private|-found)?$/;

/**
 * Files of pages lie there until somebody moves them: what still arrives under its id, what is whole in a folder of its
 * own, by whose name an incognito one is known.
 */
export class DownloadFolder implements SavedFiles {
  private handedOver = Promise.resolve();

  constructor(private readonly app: Pick<App, "getPath">) {}

  get path(): string {
    return join(this.app.getPath("userData"), "Downloads");
  }

  /** What is whole and nobody has moved goes to the user, what else pages have saved for good. Files that begin later stay. */
  handOver(): Promise<void> {
    this.handedOver = this.moveAll(namesIn(this.path).filter((name) => ownName.test(name)));
    return this.handedOver;
  }

  async takePlaces(ids: readonly string[]): Promise<Record<string, string>> {
    await this.handedOver;
    const names = new Set(namesIn(this.path));
    const places: Record<string, string> = {};
    for (const id of ids) {
      const [moved, found] = [id + movedEnding, id + foundEnding];
      if (!names.has(moved) && !names.has(found)) continue;
      const path = join(this.path, found);
      // At once, as several windows may ask.
      if (names.has(moved)) renameSync(join(this.path, moved), path);
      places[id] = readlinkSync(path);
    }
    return places;
  }

  private async moveAll(names: readonly string[]) {
    for (const name of names) {
      const path = join(this.path, name);
      // What can't be moved or deleted now is tried again at the next start.
      await this.moveWhole(path)
        .then(() => rm(path, { recursive: true }))
        .catch(() => {});
    }
  }

  private async moveWhole(folder: string) {
    const [, id] = /([^/\\]+)-file$/.exec(folder) ?? [];
    if (!id) return;
    for (const name of await readdir(folder)) {
      const place = await moveInto(this.app.getPath("downloads"), join(folder, name), name);
      await symlink(place, join(this.path, id + movedEnding));
    }
  }
}

/** Where a file goes once it is whole. */
export function placeOfWhole(folder: string, id: string, isPrivate: boolean): string {
  return join(folder, `${id}-${isPrivate ? "private" : "file"}`);
}

/** Under this name, or with a number when that is taken. Answers where. */
export async function moveInto(folder: string, from: string, fileName: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const ending = extname(fileName);
  const name = fileName.slice(0, fileName.length - ending.length);
  for (let number = 0; ; number++) {
    const path = join(folder, number ? `${name} (${number})${ending}` : fileName);
    try {
      await putNew(from, path);
      await rm(from);
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}

/** Fails where something lies already. */
async function putNew(from: string, path: string): Promise<void> {
  try {
    return await link(from, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") throw error;
  }
  // Another disk, or one without links. Who is killed meanwhile leaves no half file under that name, and the next start
  // goes on with this one.
  const copy = join(dirname(path), `.${basename(dirname(from))}.tmp`);
  try {
    await copyFile(from, copy);
    writeFileSync(path, "", { flag: "wx" });
    renameSync(copy, path);
  } finally {
    await rm(copy, { force: true });
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
