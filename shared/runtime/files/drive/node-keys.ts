/** Keys of rows in the drive's tree that are no items. */
export const LOAD_MORE_KEY_PREFIX = "__load-more:";
export const TRASH_NODE_KEY = "__trash__";
/** Of the row in which a new file or folder gets its name. */
export const newEntryKey = "__new-entry__";

/** Where a file or folder lies; the empty path is the container itself. */
export interface FsPlace {
  containerId: string;
  path: string;
}

/** Relative, with "/" between its names, of which any may hold a "\". The empty text is the root. */
export function normalizeFsPath(path: string): string {
  return path
    .split("/")
    .filter((name) => name && name !== ".")
    .join("/");
}

/** Whether a path may lead out of its container. */
export function leavesContainer(path: string): boolean {
  return path.split(/[/\\]/).includes("..");
}

export function joinFsPath(dirPath: string, name: string): string {
  return dirPath ? `${dirPath}/${name}` : name;
}

export function splitFsPath(path: string): { dirPath: string; entryName: string } {
  const normal = normalizeFsPath(path);
  const end = normal.lastIndexOf("/");
  return { dirPath: normal.slice(0, Math.max(0, end)), entryName: normal.slice(end + 1) };
}

/** Where a path is once what lay at `from` lies at `to`. Keys of rows move alike. */
export function movedPath(path: string, from: string, to: string): string {
  return path === from || path.startsWith(`${from}/`) ? to + path.slice(from.length) : path;
}

/** The same for what was moved at once, by the old places. */
export function movedAmong(path: string, moves: ReadonlyMap<string, string>): string {
  for (let end = path.length; end > 0; end = path.lastIndexOf("/", end - 1)) {
    const to = moves.get(path.slice(0, end));
    if (to !== undefined) return to + path.slice(end);
  }
  return path;
}

/** The key of a file or folder inside a drive item: "fs:", that item's id, ":" and the path. */
export function fsNodeKey(containerId: string, path: string): string {
  return `fs:${containerId}:${normalizeFsPath(path)}`;
}

export function parseFsNodeKey(key: string): FsPlace | null {
  const [, containerId, path = ""] = /^fs:([^:]+):(.*)$/s.exec(key) ?? [];
  return containerId ? { containerId, path: normalizeFsPath(path) } : null;
}
