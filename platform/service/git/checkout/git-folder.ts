import { readFileSync, statSync } from "node:fs";
import { join, resolve } from "node:path";

/** Where git keeps the index of a checkout. That of a worktree or a submodule lies elsewhere, and a file names it. */
export function gitFolderOf(checkout: string): string {
  const place = join(checkout, ".git");
  if (!statSync(place, { throwIfNoEntry: false })?.isFile()) return place;
  return resolve(
    checkout,
    readFileSync(place, "utf8")
      .replace(/^gitdir: /, "")
      .trimEnd(),
  );
}
