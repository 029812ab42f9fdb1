import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join, posix, relative, sep } from "node:path";
import type { TurnOf } from "#shared/device/own-files.ts";
import { compareFsEntries, type FsEntry, fsCursorOf, newsTimeOf } from "#shared/sync/fs-entry.ts";
import { directoryNotFound } from "#shared/types/failure-codes.ts";
import { Refusal } from "../refusal.ts";
import { followPath } from "./disk-paths.ts";

/** A page has no more entries than this. */
export const maxPageSize = 1000;

export type NamedEntry = Pick<FsEntry, "name" | "type">;

export interface ListedPage {
  entries: FsEntry[];
  hasMore: boolean;
  cursor: string | null;
}

/** What a directory holds, in the order of its pages. A link counts as what it leads to inside `root`. */
export async function readEntries(root: string, folder: string): Promise<NamedEntry[]> {
  const found = await readdir(folder, { withFileTypes: true }).catch(() => {
    throw new Refusal(404, directoryNotFound);
  });
  const entries = await Promise.all(
    found.map(async (entry): Promise<NamedEntry | null> => {
      const type = await typeOf(root, folder, entry);
      return type && { name: entry.name, type };
    }),
  );
  return entries.filter((entry) => entry !== null).sort(compareFsEntries);
}

/** The page of a directory that begins behind the place of an entry, or with its first one. */
export async function readPage(
  folder: string,
  entries: NamedEntry[],
  limit: number,
  after: NamedEntry | null = null,
): Promise<ListedPage> {
  const first = after ? entries.findIndex((entry) => compareFsEntries(entry, after) > 0) : 0;
  const page = first < 0 ? [] : entries.slice(first, first + limit);
  const last = page.at(-1);
  const listed = await Promise.all(page.map((entry) => withDetails(folder, entry)));
  return {
    entries: listed.filter((entry) => entry !== null),
    hasMore: last !== undefined && last !== entries.at(-1),
    cursor: last ? fsCursorOf(last) : null,
  };
}

/**
 * The listings of a directory and of those below it, level by level: `minDepth` levels, and deeper ones until there are
 * `budget` entries. What a project ignores comes behind all else.
 */
export async function readTree(
  path: string,
  { minDepth, budget }: { minDepth: number; budget: number },
  turnOf: TurnOf,
  list: (path: string) => Promise<ListedPage>,
): Promise<Record<string, ListedPage>> {
  const listings: Record<string, ListedPage> = {};
  const ignored: string[] = [];
  let level = [path];
  let count = 0;
  for (let depth = 0; level.length > 0; depth++) {
    const next: string[] = [];
    for (const place of level) {
      if (depth >= minDepth && count >= budget) return listings;
      const page = await list(place).catch((error) => {
        if (depth === 0) throw error;
      });
      // It has gone meanwhile, or is closed to the user.
      if (!page) continue;
      listings[place] = page;
      count += page.entries.length;
      for (const { name, type } of page.entries) {
        const below = posix.join(place, name);
        const turn = type === "dir" ? turnOf(below, true) : "never";
        if (turn !== "never") (turn === "first" ? next : ignored).push(below);
      }
    }
    level = next.length > 0 ? next : ignored.splice(0);
  }
  return listings;
}

/** Null for an entry that has gone meanwhile. */
export async function withDetails(folder: string, entry: NamedEntry): Promise<FsEntry | null> {
  const stats = await stat(join(folder, entry.name)).catch(() => null);
  const size = entry.type === "dir" ? 0 : stats?.size;
  return stats && { ...entry, size: size ?? 0, modifiedAt: newsTimeOf(stats) };
}

/** Null for what is neither file nor directory, such as a socket or a link that leads nowhere. */
async function typeOf(root: string, folder: string, entry: Dirent) {
  let found: Pick<Dirent, "isFile" | "isDirectory"> | null = entry;
  if (entry.isSymbolicLink()) {
    const target = followPath(root, relative(root, join(folder, entry.name)).split(sep));
    found = target ? await stat(target).catch(() => null) : null;
  }
  if (found?.isDirectory()) return "dir";
  return found?.isFile() ? "file" : null;
}
