import { existsSync, readFileSync, statSync } from "node:fs";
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

/** What is checked out, also when the row of the repository doesn't tell it yet. Null while that is no branch. */
export function branchIn(checkout: string): string | null {
  const place = join(gitFolderOf(checkout), "HEAD");
  const head = existsSync(place) ? readFileSync(place, "utf8") : "";
  return head.match(/^ref: refs\/heads\/(.+)/)?.[1] ?? null;
}
