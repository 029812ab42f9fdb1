import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { keptFolder } from "#shared/device/disk-paths.ts";
import {
  compareFsEntries,
  type FsEntryType,
  fsCursorOf,
  isWithinCursor,
} from "#shared/sync/fs-entry.ts";
import type { ComputerEntry, ComputerMethods } from "#shared/types/computer-line.ts";
import { orExplain } from "./file-errors.ts";

type Listing = ComputerMethods["fs.list"]["result"];

/**
 * Lists files and folders; a link counts as what it leads to. What is neither, such as a socket or a link that leads
 * nowhere, is left out.
 */
export async function listFolder(
  folder: string,
  { limit, cursor }: { limit?: number; cursor?: string },
): Promise<Listing> {
  const found = await orExplain("directory_not_found", readdir(folder, { withFileTypes: true }));
  const named = await Promise.all(
    found.map(async (entry): Promise<{ name: string; type: FsEntryType } | null> => {
      const { name } = entry;
      if (name === keptFolder) return null;
      const kind = entry.isSymbolicLink()
        ? await stat(join(folder, name)).catch(() => null)
        : entry;
      if (kind?.isDirectory()) return { name, type: "dir" };
      return kind?.isFile() ? { name, type: "file" } : null;
    }),
  );
  const entries = named.filter((entry) => entry !== null).sort(compareFsEntries);
  const rest = cursor ? entries.filter((entry) => !isWithinCursor(entry, cursor)) : entries;
  const page = rest.slice(0, limit);
  const listed = await Promise.all(
    page.map(async ({ name, type }): Promise<ComputerEntry | null> => {
      const stats = await stat(join(folder, name)).catch(() => null);
      const isDir = type === "dir";
      if (!stats) return null;
      const { mtimeMs, ctimeMs } = stats;
      return { name, isDir, size: isDir ? 0 : stats.size, mtimeMs, ctimeMs };
    }),
  );
  // Some may have gone meanwhile.
  const there = listed.filter((entry) => entry !== null);
  if (limit === undefined) return there;
  const last = page.at(-1);
  return {
    entries: there,
    hasMore: page.length < rest.length,
    cursor: last ? fsCursorOf(last) : null,
  };
}
