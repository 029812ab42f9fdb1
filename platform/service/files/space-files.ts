import { readFileSync, rmdirSync } from "node:fs";
import { basename, dirname, join, posix } from "node:path";
import { type TurnOf, turnsIn } from "#shared/device/own-files.ts";
import { containerNotFound, directoryNotFound, fileNotFound } from "#shared/types/failure-codes.ts";
import { Refusal } from "../refusal.ts";
import { type SkillRows, skillFile } from "../skills/skill-rows.ts";
import type { Container, Containers } from "./containers.ts";
import {
  type ListedPage,
  maxPageSize,
  type NamedEntry,
  readPage,
  readTree,
} from "./directory-listing.ts";
import {
  entryAt,
  followPath,
  isOpenToWriting,
  isRunnable,
  namesInPath,
  nearestFolder,
  statsAt,
} from "./disk-paths.ts";
import type { EntryMoves } from "./entry-moves.ts";
import type { EntryTrash } from "./entry-trash.ts";
import type { Bytes, FilePlace } from "./file-place.ts";
import { type FolderWatches, parentOf } from "./folder-watches.ts";
import type { StagedWrites, WriteOptions } from "./staged-writes.ts";

/** Of listings. */
interface Branched {
  /** The empty text where there is none. */
  branch: string;
}

/** A directory of a container, for one answer. */
interface FoundDirectory {
  container: Container;
  /** The folder of its container, links followed. */
  root: string;
  folder: string;
}

/** Reads the files of all spaces, writes their content, and tells of what it changed. */
export class SpaceFiles {
  constructor(
    private readonly containers: Containers,
    private readonly staged: StagedWrites,
    private readonly watches: FolderWatches,
    private readonly skills: SkillRows,
    private readonly trash: EntryTrash,
    private readonly moves: EntryMoves,
  ) {}

  /** One page of a directory. */
  async list(
    spaceId: string,
    containerId: string,
    path: string,
    { limit = maxPageSize, after }: { limit?: number; after?: NamedEntry } = {},
  ): Promise<ListedPage & Branched> {
    const found = this.directoryAt(spaceId, containerId, path);
    const entries = await this.watches.read(found.container, path, found);
    const page = await readPage(found.folder, entries, Math.min(limit, maxPageSize), after);
    return { ...page, branch: found.container.branch };
  }

  async listTree(
    spaceId: string,
    containerId: string,
    path: string,
    size: { minDepth: number; budget: number },
  ): Promise<{ listings: Record<string, ListedPage> } & Branched> {
    const { container, root, folder } = this.directoryAt(spaceId, containerId, path);
    const placeOf = (below: string) => join(folder, posix.relative(path, below));
    const turnOf = await turnsIn(root);
    const turnOfOwn: TurnOf = (below, isFolder) =>
      entryAt(placeOf(below))?.isSymbolicLink() ? "never" : turnOf(below, isFolder);
    const listings = await readTree(path, size, turnOfOwn, async (below) => {
      const place = { root, folder: placeOf(below) };
      const entries = await this.watches.read(container, below, place);
      return readPage(place.folder, entries, maxPageSize);
    });
    return { branch: container.branch, listings };
  }

  /** Where a file of a container lies on the disk, for whoever reads it piece by piece. */
  fileAt(spaceId: string, containerId: string, path: string): string {
    const names = namesInPath(path);
    if (!names) throw new Refusal(400, `"${path}" is no path of a file.`);
    const { folder } = this.containers.reach(spaceId, containerId, containerNotFound);
    const file = followPath(folder, names);
    if (!file || !statsAt(file)?.isFile()) throw new Refusal(404, fileNotFound);
    return file;
  }

  /** The space hears of a file that is open as if its directory had been listed. */
  async follow(spaceId: string, containerId: string, path: string): Promise<void> {
    const directory = parentOf(path);
    const found = this.directoryAt(spaceId, containerId, directory);
    this.moves.noteFile(found.container, path);
    if (this.watches.isFollowing(found.container, directory)) return;
    await this.watches.read(found.container, directory, found);
  }

  /** Where a place lies on the disk; null when that is outside its container, or can't be reached. */
  pathOf({ spaceId, containerId, computerId, path }: FilePlace): string | null {
    const folder = computerId
      ? this.containers.computerFolder(computerId, spaceId)
      : this.containers.find(spaceId, containerId ?? "")?.folder;
    const names = namesInPath(computerId ? posix.normalize(`/${path}`).slice(1) : path);
    return folder && names?.length ? followPath(folder, names) : null;
  }

  /** Whether a file or folder lies there. */
  exists(place: FilePlace): boolean {
    const path = this.pathOf(place);
    return path !== null && statsAt(path) !== null;
  }

  read(place: FilePlace): Bytes | null {
    const path = this.pathOf(place);
    const staged = path ? this.staged.sourceOf(path) : null;
    const source = staged === undefined ? path : staged;
    return source && statsAt(source)?.isFile() ? readFileSync(source) : null;
  }

  isRunnable(place: FilePlace): boolean {
    const path = this.pathOf(place);
    const stats = path ? statsAt(path) : null;
    return stats !== null && isRunnable(stats);
  }

  /** Why no file can be written or deleted there; null when one can. Once a transaction is saved it is too late to fail. */
  obstacleTo(place: FilePlace): string | null {
    const path = this.pathOf(place);
    if (!path) return `There is no place for "${place.path}"`;
    const stats = statsAt(path);
    if (stats && !stats.isFile()) return `"${place.path}" is a folder`;
    const folder = nearestFolder(path);
    if (!statsAt(folder)?.isDirectory()) return `"${basename(folder)}" is a file, and no folder`;
    const closed = `"${place.path}" can't be changed, as its folder is closed to writing`;
    return isOpenToWriting(folder) ? null : closed;
  }

  /** Replaces the text of a file, or makes the file with the folders above it. `check` fails when it must not. */
  writeText(
    spaceId: string,
    containerId: string,
    path: string,
    text: string,
    check?: () => void,
  ): void {
    if (!namesInPath(path)?.length) throw new Refusal(400, `"${path}" is no path of a file.`);
    const { id } = this.containers.reach(spaceId, containerId);
    const place = { spaceId, containerId: id, computerId: null, path };
    this.write(place, Buffer.from(text), { check });
  }

  /** Without content the file is deleted. Within a transaction it changes as that is saved. */
  write(place: FilePlace, content: Bytes | null, options?: WriteOptions): void {
    this.change(place, content, () => {}, options);
  }

  /** Deletes a file that should never have been: folders that are left empty go with it. */
  takeBack(place: FilePlace): void {
    this.change(place, null, (file) => {
      const folderCount = place.path.split("/").length - 1;
      for (let folder = dirname(file), count = folderCount; count > 0; count--) {
        if (!removeIfEmpty(folder)) return;
        folder = dirname(folder);
      }
    });
  }

  private change(
    place: FilePlace,
    content: Bytes | null,
    afterwards: (file: string) => void,
    options?: WriteOptions,
  ) {
    const obstacle = this.obstacleTo(place);
    const file = this.pathOf(place);
    if (obstacle || !file) throw new Refusal(409, `${obstacle}.`);
    this.containers.refuseChange(file);
    if (!content) this.putIntoTrash(place, file);
    const before = posix.basename(place.path) === skillFile ? this.read(place) : null;
    const tell = () => {
      afterwards(file);
      this.tell(place);
    };
    this.staged.write(file, content, tell, options);
    const { containerId } = place;
    if (containerId && content) this.skills.read({ ...place, containerId }, content, before);
  }

  /** As a copy: the transaction may fail, or have another file take this place. */
  private putIntoTrash(place: FilePlace, file: string) {
    const { containerId, path, spaceId } = place;
    const container = containerId && this.containers.find(spaceId, containerId);
    const stats = statsAt(file);
    const isDeleted = this.staged.sourceOf(file) === null;
    if (!container || !stats || isDeleted) return;
    // The transaction may have put back an older text already, which is not the one that members know.
    this.trash.putCopy(container.id, path, readFileSync(file), isRunnable(stats));
    this.moves.end({ containerId: container.id, path }, (one) =>
      this.exists({ ...place, path: one }),
    );
  }

  private tell({ spaceId, containerId, path }: FilePlace) {
    const container = containerId && this.containers.find(spaceId, containerId);
    if (!container) return;
    this.watches.tellContent(container, path);
    this.watches.lookAt(container, path);
  }

  private directoryAt(spaceId: string, containerId: string, path: string): FoundDirectory {
    const names = namesInPath(path);
    if (!names) throw new Refusal(400, `"${path}" is no path of a directory.`);
    const container = this.containers.reach(spaceId, containerId);
    const root = followPath(container.folder, []);
    const folder = followPath(container.folder, names);
    if (!root || !folder) throw new Refusal(404, directoryNotFound);
    return { container, root, folder };
  }
}

function removeIfEmpty(folder: string): boolean {
  try {
    rmdirSync(folder);
    return true;
  } catch {
    return false;
  }
}
