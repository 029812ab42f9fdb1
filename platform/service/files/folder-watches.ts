import { posix } from "node:path";
import type { FileContentChange, FsChanges, FsMove } from "#shared/types/realtime.ts";
import type { TimerClock } from "../contract.ts";
import type { Broadcasts } from "../realtime/broadcasts.ts";
import type { Container } from "./containers.ts";
import type { NamedEntry } from "./directory-listing.ts";
import type { EntryMoves } from "./entry-moves.ts";
import { type DirectoryNews, WatchedDirectory } from "./watched-directory.ts";

interface MovedEntry {
  container: Container;
  path: string;
}

interface WatchedContainer {
  root: string;
  /** By their paths. */
  directories: Map<string, WatchedDirectory>;
}

/** Tells each space what changes in the directories that its members have listed, whoever changes it. */
export class FolderWatches {
  private readonly containers = new Map<string, WatchedContainer>();
  private onWritten: (container: Container) => void = () => {};
  private onFound: (container: Container, path: string) => void = () => {};

  constructor(
    private readonly broadcasts: Broadcasts,
    private readonly moves: EntryMoves,
    private readonly clock: TimerClock,
  ) {
    broadcasts.onOpen(() => {
      for (const { directories } of this.containers.values()) {
        for (const directory of directories.values()) directory.lookIfDue();
      }
    });
  }

  close(): void {
    for (const containerId of this.containers.keys()) this.forget(containerId);
  }

  /** There is one listener for all that the service writes into containers. */
  onWrite(listener: (container: Container) => void): void {
    this.onWritten = listener;
  }

  /** There is one listener for all that is new in a directory, or has another content. */
  onNews(listener: (container: Container, path: string) => void): void {
    this.onFound = listener;
  }

  isFollowing({ id }: Container, path: string): boolean {
    return this.containers.get(id)?.directories.has(path) ?? false;
  }

  /** Reads a directory, and follows it from now on. */
  async read(
    container: Container,
    path: string,
    { root, folder }: { root: string; folder: string },
  ): Promise<NamedEntry[]> {
    const known = this.containers.get(container.id);
    if (known && known.root !== root) this.invalidate(container);
    const { directories } = this.containers.get(container.id) ?? this.add(container, root);
    // It is watched before it is read, so that nothing is missed in between.
    const directory =
      directories.get(path) ??
      new WatchedDirectory(root, folder, this.clock, {
        isThere: () => this.broadcasts.isHeardIn(container.spaceId),
        tell: (news) => this.tell(container, path, news),
      });
    directories.set(path, directory);
    try {
      return await directory.read();
    } catch (error) {
      if (!directory.wasRead) {
        directory.close();
        directories.delete(path);
      }
      throw error;
    }
  }

  /** The system may tell nothing of what the service has changed there, and folders may have come with it. */
  lookAt(container: Container, path: string): void {
    this.onWritten(container);
    const { directories } = this.containers.get(container.id) ?? {};
    if (!directories) return;
    directories.get(parentOf(path))?.noteChange(posix.basename(path));
    for (let above = path; above !== ""; ) {
      above = parentOf(above);
      directories.get(above)?.lookSoon();
    }
  }

  private tell(container: Container, path: string, news: DirectoryNews) {
    if (news.isReplaced && path === "") return this.invalidate(container);
    const { id: containerId, spaceId, branch } = container;
    const { added } = news;
    const deleted = news.deleted.map(({ name }) => name);
    if (added.length > 0 || deleted.length > 0) {
      const changes: FsChanges = { containerId, path, branch, added, deleted };
      this.broadcasts.push(spaceId, "fs:changes", changes);
    }
    for (const name of news.changed) this.tellContent(container, posix.join(path, name));
    const found = new Set([...added.map(({ name }) => name), ...news.changed]);
    for (const name of found) this.onFound(container, posix.join(path, name));

    // A directory that was moved tells nothing of those below it. Their burst is over too.
    const moved = news.isReplaced
      ? [path]
      : [...added, ...news.deleted].map(({ name }) => posix.join(path, name));
    if (moved.length === 0) return;
    const isMoved = new Set(moved);
    for (const [below, directory] of this.containers.get(containerId)?.directories ?? []) {
      if (below !== path && ancestorsOf(below).some((place) => isMoved.has(place))) {
        directory.lookSoon(0);
      }
    }
  }

  /**
   * For who has the file or folder open, or something in it. It comes before all else about the move, so
   * that nobody takes a file for deleted.
   */
  tellMove(from: MovedEntry, to: MovedEntry): void {
    for (const containerId of from.container.names) {
      const isWithin = from.container.id === to.container.id;
      const move: FsMove = {
        from: { containerId, path: from.path },
        to: { containerId: isWithin ? containerId : to.container.id, path: to.path },
      };
      this.broadcasts.push(from.container.spaceId, "fs:moved", move);
    }
  }

  /** A file has another content now, or none. */
  tellContent(container: Container, path: string): void {
    const { id, names, spaceId } = container;
    this.moves.noteChange(container, path);
    const directory = this.containers.get(id)?.directories.get(parentOf(path));
    directory?.noteTold(posix.basename(path));
    // A tab knows its file by the name that its link had for the container.
    for (const containerId of names) {
      const change: FileContentChange = { containerId, path };
      this.broadcasts.push(spaceId, "file:content-changed", change);
    }
  }

  private add({ id }: Container, root: string): WatchedContainer {
    const container = { root, directories: new Map() };
    this.containers.set(id, container);
    return container;
  }

  /** All that was listed of a container is out of date. */
  private invalidate({ id: containerId, spaceId }: Container) {
    this.forget(containerId);
    this.broadcasts.push(spaceId, "fs:invalidate", { containerId });
  }

  private forget(containerId: string) {
    const { directories } = this.containers.get(containerId) ?? {};
    for (const directory of directories?.values() ?? []) directory.close();
    this.containers.delete(containerId);
  }
}

export function parentOf(path: string): string {
  const parent = posix.dirname(path);
  return parent === "." ? "" : parent;
}

/** A path with all that lie above it, but for the root. */
function ancestorsOf(path: string): string[] {
  return path === "" ? [] : [path, ...ancestorsOf(parentOf(path))];
}
