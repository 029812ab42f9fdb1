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

/** `ignored` is the text of the `.gitignore` at the top. */
export function turnsBy(ignored: string | null): TurnOf {
  const patterns = IgnorePatterns.create(ignored);
  return (path, isFolder) => {
    if (isFolder && isClosed(basename(path))) return "never";
    return patterns.ignores(path, isFolder) ? "last" : "first";
  };
}

export async function turnsIn(folder: string): Promise<TurnOf> {
  const file = join(folder, ".gitignore");
  const text = statsAt(file)?.isFile() ? await readFile(file, "utf8").catch(() => null) : null;
  return turnsBy(text);
}
