import { lstatSync, realpathSync } from "node:fs";
import { join, sep } from "node:path";

/** The names in a path below a container; null when one of them is no name. */
export function namesInPath(path: string): string[] | null {
  const names = path === "" ? [] : path.split("/");
  return names.every((name) => !["", ".", ".."].includes(name) && !name.includes("\0"))
    ? names
    : null;
}

/** Ids come from clients. No two give the same folder, also where the disk ignores letter case. */
export function folderName(id: string): string {
  const bytes = Buffer.from(id || "%").toString("latin1");
  return bytes.replace(/[^a-z0-9_-]/g, (byte) => {
    return `%${byte.charCodeAt(0).toString(16).padStart(2, "0")}`;
  });
}

/** Where the names lead from a folder, by way of any links; null when that is not in the folder. */
export function followPath(folder: string, names: readonly string[]): string | null {
  try {
    const root = realpathSync(folder);
    let path = root;
    for (const [index, name] of names.entries()) {
      const next = join(path, name);
      const entry = lstatSync(next, { throwIfNoEntry: false });
      if (!entry) return join(path, ...names.slice(index));
      path = entry.isSymbolicLink() ? realpathSync(next) : next;
      if (path !== root && !path.startsWith(root + sep)) return null;
    }
    return path;
  } catch {
    // A link that leads nowhere or to itself, or a name that is too long for this disk.
    return null;
  }
}
