import { readFileSync, rmdirSync, statSync } from "node:fs";
import { dirname, posix } from "node:path";
import type { FileContentChange } from "#shared/types/realtime.ts";
import type { Broadcasts } from "../realtime/broadcasts.ts";
import { Refusal } from "../refusal.ts";
import type { Container, Containers } from "./containers.ts";
import { readSearched } from "./content-search.ts";
import {
  directoryNotFound,
  type ListedPage,
  MAX_PAGE_SIZE,
  type NamedEntry,
  readPage,
  readTree,
} from "./directory-listing.ts";
import { followPath, namesInPath } from "./disk-paths.ts";
import type { Bytes, FilePlace } from "./file-place.ts";
import type { FolderWatches } from "./folder-watches.ts";
import type { StagedWrites } from "./staged-writes.ts";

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

/** Reads and changes the files of all spaces, and tells of what it changed. Nothing else goes to the disk. */
export class SpaceFiles {
  constructor(
    private readonly containers: Containers,
    private readonly staged: StagedWrites,
    private readonly watches: FolderWatches,
    private readonly broadcasts: Broadcasts,
  ) {}

  /** One page of a directory. */
  async list(
    spaceId: string,
    containerId: string,
    path: string,
    { limit = MAX_PAGE_SIZE, after }: { limit?: number; after?: NamedEntry } = {},
  ): Promise<ListedPage & Branched> {
    const found = this.directoryAt(spaceId, containerId, path);
    const entries = await this.watches.read(found.container, path, found);
    const page = await readPage(found.folder, entries, Math.min(limit, MAX_PAGE_SIZE), after);
    return { ...page, branch: found.container.branch };
  }

  /** `minDepth` levels of directories, and deeper ones until there are `budget` entries. */
  async listTree(
    spaceId: string,
    containerId: string,
    path: string,
    size: { minDepth: number; budget: number },
  ): Promise<{ listings: Record<string, ListedPage> } & Branched> {
    const { container, root, folder } = this.directoryAt(spaceId, containerId, path);
    const listings = await readTree(path, folder, size, (path, folder) =>
      this.watches.read(container, path, { root, folder }),
    );
    return { branch: container.branch, listings };
  }

  /** Where a file lies on the disk; null for one that is not there. */
  find(place: FilePlace): string | null {
    const path = this.locate(place);
    const isFile = path && statSync(path, { throwIfNoEntry: false })?.isFile();
    return isFile ? path : null;
  }

  read(place: FilePlace): Bytes | null {
    const path = this.locate(place);
    const staged = path ? this.staged.sourceOf(path) : undefined;
    const source = staged === undefined ? this.find(place) : staged;
    return source ? readFileSync(source) : null;
  }

  /** What a search looks through: container by container. */
  async *inContainers(spaceId: string) {
    for (const { id, folder } of this.containers.ofSpace(spaceId)) {
      if (!folder) continue;
      for await (const file of readSearched(folder)) yield { containerId: id, ...file };
    }
  }

  /** Why no file can lie there; null when one can. */
  obstacleTo(place: FilePlace): string | null {
    let path = this.locate(place);
    if (!path) return `There is no place for "${place.path}"`;
    let stats = statSync(path, { throwIfNoEntry: false });
    if (stats) return stats.isFile() ? null : `"${place.path}" is a folder`;
    while (!stats) {
      path = dirname(path);
      stats = statSync(path, { throwIfNoEntry: false });
    }
    return stats.isDirectory() ? null : `"${place.path}" lies below a file`;
  }

  /** Without content the file is deleted. Within a transaction it changes as that is saved. */
  write(place: FilePlace, content: Bytes | null): void {
    this.change(place, content, () => {});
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

  private change(place: FilePlace, content: Bytes | null, afterwards: (file: string) => void) {
    const obstacle = this.obstacleTo(place);
    const file = this.locate(place);
    if (obstacle || !file) throw new Refusal(409, `${obstacle}.`);
    const { spaceId, containerId: name, path } = place;
    // An earlier change may call its container by another name.
    const containerId = name && this.containers.find(spaceId, name)?.id;
    this.staged.write(file, content, () => {
      afterwards(file);
      if (!containerId) return;
      this.watches.noteChange(containerId, path);
      const change: FileContentChange = { containerId, path };
      this.broadcasts.push(spaceId, "file:content-changed", change);
    });
  }

  private directoryAt(spaceId: string, containerId: string, path: string): FoundDirectory {
    const container = this.containerAt(spaceId, containerId);
    const names = namesInPath(path);
    if (!names) throw new Refusal(400, `"${path}" is no path of a directory.`);
    if (!container.folder) throw new Refusal(503, "computer_offline");
    const root = followPath(container.folder, []);
    const folder = followPath(container.folder, names);
    if (!root || !folder) throw directoryNotFound();
    return { container, root, folder };
  }

  private containerAt(spaceId: string, containerId: string): Container {
    const container = this.containers.find(spaceId, containerId);
    if (!container) throw new Refusal(404, "There is no such container in this space.");
    return container;
  }

  /** Null for a place that lies outside its container, or that can't be reached. */
  private locate({ spaceId, containerId, computerId, path }: FilePlace): string | null {
    const folder = computerId
      ? this.containers.computerFolder(computerId, spaceId)
      : this.containers.find(spaceId, containerId ?? "")?.folder;
    const names = namesInPath(computerId ? posix.normalize(`/${path}`).slice(1) : path);
    return folder && names?.length ? followPath(folder, names) : null;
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
