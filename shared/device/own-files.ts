import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { IgnorePatterns } from "../ignore-patterns.ts";
import { keptFolders, statsAt } from "./disk-paths.ts";

/** Nothing goes into these by itself, nor into the folders of what was deleted (`keptFolders`). */
export const closedFolders = [".git", "node_modules"];

const isClosed = (name: string) =>
  closedFolders.includes(name) || name.startsWith(keptFolders.slice(0, -1));

/**
 * When it is the turn of what lies at a path of a folder. What a project ignores comes last: programs have made it, and
 * far more of it than there is of the user's own.
 */
export type TurnOf = (path: string, isFolder: boolean) => "first" | "last" | "never";

/** A longer `.gitignore` doesn't count: each line is held against each path. */
export const maxIgnoreBytes = 20_000;

/** `ignoreText` is what the `.gitignore` at the top of the folder says. */
export function turnsBy(ignoreText: string | null): TurnOf {
  const patterns = IgnorePatterns.create(ignoreText);
  return (path, isFolder) => {
    if (isFolder && isClosed(basename(path))) return "never";
    return patterns.ignores(path, isFolder) ? "last" : "first";
  };
}

export async function turnsIn(folder: string): Promise<TurnOf> {
  const file = join(folder, ".gitignore");
  const stats = statsAt(file);
  const isRead = stats?.isFile() && stats.size <= maxIgnoreBytes;
  return turnsBy(isRead ? await readFile(file, "utf8").catch(() => null) : null);
}
