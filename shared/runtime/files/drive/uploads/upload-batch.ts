import type { FsMove } from "../../../../types/realtime.ts";
import { type FsPlace, joinFsPath, movedPath, splitFsPath } from "../node-keys.ts";

export interface UploadPlace extends FsPlace {
  /** The nearest one above the file that was there already: made anew, it would be a second one. */
  folder: string;
}

/**
 * Where the files go that are uploaded together. What is renamed or moved meanwhile takes along those that are
 * still to come.
 */
export class UploadBatch {
  /** Folders known to be there, by the paths that they had at first. */
  private readonly folders: Set<string>;
  private readonly moves: FsMove[] = [];
  private readonly gone = new Set<string>();
  /** Folders in which the service has refused a name, by the paths that they had then. */
  readonly refusing = new Set<string>();

  constructor(
    readonly spaceId: string,
    readonly target: FsPlace,
  ) {
    this.folders = new Set([target.path, ""]);
  }

  follow(move: FsMove) {
    this.moves.push(move);
  }

  /** Now, for a file with this name or path in the target. */
  placeOf(name: string): UploadPlace {
    const path = joinFsPath(this.target.path, name);
    return { ...this.now(path), folder: this.now(this.folderAbove(name)).path };
  }

  /** The folders above it are there now, too. */
  noteArrival(name: string) {
    let { dirPath } = this.originOf(name);
    while (!this.folders.has(dirPath)) {
      this.folders.add(dirPath);
      dirPath = splitFsPath(dirPath).dirPath;
    }
  }

  /** Nothing more can go where this one was meant to. */
  noteGone(name: string) {
    this.gone.add(this.folderAbove(name));
  }

  /** By the next try it may be there again. */
  forgetGone() {
    this.gone.clear();
  }

  isGone(name: string): boolean {
    return this.gone.has(this.folderAbove(name));
  }

  private folderAbove(name: string): string {
    let { dirPath } = this.originOf(name);
    while (!this.folders.has(dirPath)) dirPath = splitFsPath(dirPath).dirPath;
    return dirPath;
  }

  private originOf(name: string) {
    return splitFsPath(joinFsPath(this.target.path, name));
  }

  private now(path: string): FsPlace {
    let place = { containerId: this.target.containerId, path };
    for (const { from, to } of this.moves) {
      const isMoved =
        place.containerId === from.containerId && `${place.path}/`.startsWith(`${from.path}/`);
      if (isMoved)
        place = { containerId: to.containerId, path: movedPath(place.path, from.path, to.path) };
    }
    return place;
  }
}
