/** Keys of rows in the drive's tree that are no items. */
export const LOAD_MORE_KEY_PREFIX = "__load-more:";
export const TRASH_NODE_KEY = "__trash__";

/** Reads the key of a file or folder inside a drive item: "fs:", that item's id, ":" and the path. */
export function parseFsNodeKey(key: string): { containerId: string; path: string } | null {
  const [, containerId, path = ""] = /^fs:([^:]+):(.*)$/s.exec(key) ?? [];
  return containerId ? { containerId, path } : null;
}
