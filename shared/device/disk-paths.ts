import {
  accessSync,
  constants,
  lstatSync,
  realpathSync,
  renameSync,
  type Stats,
  statSync,
} from "node:fs";
import { dirname, join, posix, sep } from "node:path";
import { firstFreeName } from "../sync/free-name.ts";

const keptPrefix = ".tovane-trash-";

/**
 * Of the folder in which a device keeps what was deleted on other disks than that of its program's state, one for each
 * user. Neither listings and searches nor git show it.
 */
export const keptFolder = `${keptPrefix}${process.getuid?.() ?? 0}`;

/** The folders of all users, for commands. */
export const keptFolders = `${keptPrefix}*`;

/** The names in a path below a container; null when one of them is no name. */
export function namesInPath(path: string): string[] | null {
  const names = path === "" ? [] : path.split("/");
  return names.every((name) => !["", ".", ".."].includes(name) && !name.includes("\0"))
    ? names
    : null;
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
  try {
    return lstatSync(path, { throwIfNoEntry: false }) ?? null;
  } catch (error) {
    // So drives in a network answer a name that they refuse.
    if ((error as NodeJS.ErrnoException).code === "EINVAL") return null;
    throw error;
  }
}

export function isRunnable({ mode }: Stats): boolean {
  return (mode & 0o100) !== 0;
}

/** Whether a place is taken by what shall move there: where the disk ignores letter case, "notes" is the very "Notes". */
export function isSameInOtherCase(source: string, place: string): boolean {
  const isOtherCase = source.toLowerCase() === place.toLowerCase();
  return isOtherCase && entryAt(source)?.ino === entryAt(place)?.ino;
}

/** Where the names lead from a folder, by way of any links; null when that is not in the folder. */
export function followPath(folder: string, names: readonly string[]): string | null {
  try {
    const root = realpathSync(folder);
    let path = root;
    for (const [index, name] of names.entries()) {
      const next = join(path, name);
      const entry = entryAt(next);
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

/** What is there of the folders above a place, which may still have to be made. */
export function nearestFolder(place: string): string {
  const folder = dirname(place);
  return statsAt(folder) ? folder : nearestFolder(folder);
}

/** Whether something can be made, replaced and deleted in a folder. */
export function isOpenToWriting(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** Whether what lies in the one folder can be renamed into the other. */
export function isSameDisk(folder: string, other: string): boolean {
  if (statSync(folder).dev !== statSync(other).dev) return false;
  try {
    // A folder that is mounted in a second place is the same device, and yet nothing can be renamed to there. This
    // never renames anything, but tells.
    renameSync(`${folder}/.`, `${other}/.`);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "EXDEV";
  }
  return true;
}

/** This path in a folder, or one near it: its name may be taken, or a file lie where a folder above it lay. */
export function freePathIn(root: string, path: string, isFile: boolean): string {
  const { dir, base, name, ext } = posix.parse(path);
  const above = followPath(root, dir ? dir.split("/") : []);
  const isFolder = above !== null && (statsAt(above)?.isDirectory() ?? true);
  const [stem, ending] = isFile ? [name, ext] : [base, ""];
  const isTaken = (free: string) => entryAt(join(isFolder ? above : root, free)) !== null;
  return posix.join(isFolder ? dir : "", firstFreeName(stem, isTaken, ending));
}
