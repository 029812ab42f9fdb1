import { lstatSync, realpathSync, type Stats, statSync } from "node:fs";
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

/** Null where nothing lies, or nothing that may be looked at. */
export function statsAt(path: string): Stats | null {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}

/** What lies there itself, be it a link that leads nowhere. */
export function entryAt(path: string): Stats | null {
  return lstatSync(path, { throwIfNoEntry: false }) ?? null;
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
    // A link that leads nowhere, a file that has nothing below it, or a name too long for this disk.
    return null;
  }
}
