export type FsEntryType = "file" | "dir";

/** A file or directory in a directory of a container. */
export interface FsEntry {
  name: string;
  type: FsEntryType;
  size?: number;
  /** As `newsTimeOf` says. */
  modifiedAt?: number;
}

/**
 * When a file came to its place, or got what is in it. A photo that has come today has the date on which it was taken, and
 * whoever looks for the newest files means it too. Older programs of computers tell no `ctimeMs`.
 */
export function newsTimeOf({ mtimeMs, ctimeMs = 0 }: { mtimeMs: number; ctimeMs?: number }) {
  return Math.floor(Math.max(mtimeMs, ctimeMs));
}

type NamedEntry = Pick<FsEntry, "name" | "type">;

/**
 * The order of the service's pages: directories first, then by name, by code point. It decides which page
 * an entry belongs to, so the client must not take the order of the user's language for it.
 */
export function compareFsEntries(a: NamedEntry, b: NamedEntry): number {
  if (a.type !== b.type) return a.type === "dir" ? -1 : 1;
  return compareCodePoints(a.name, b.name);
}

/** Names the last entry of a page; the next one begins behind that place, also when the entry is gone. */
export function fsCursorOf({ name, type }: NamedEntry): string {
  return `${type === "dir" ? "d" : "f"}:${name}`;
}

export function parseFsCursor(cursor: string): NamedEntry {
  const [, type, name = ""] = /^([df]):(.*)$/s.exec(cursor) ?? [];
  if (!type) throw new Error(`Invalid cursor format: ${cursor}`);
  return { name, type: type === "d" ? "dir" : "file" };
}

/** Whether an entry belongs to the pages up to the cursor. */
export function isWithinCursor(entry: NamedEntry, cursor: string): boolean {
  return compareFsEntries(entry, parseFsCursor(cursor)) <= 0;
}

function compareCodePoints(a: string, b: string): number {
  for (let at = 0; at < a.length && at < b.length; at++) {
    const [left, right] = [a.charCodeAt(at), b.charCodeAt(at)];
    if (left !== right) return unitRank(left) - unitRank(right);
  }
  return a.length - b.length;
}

/** The halves of characters beyond U+FFFF have lower numbers than some characters before them. */
function unitRank(unit: number): number {
  return unit >= 0xd800 && unit < 0xe000 ? unit + 0x10000 : unit;
}
