import { readdir, readFile, readlink, rm, stat } from "node:fs/promises";
import { join, sep } from "node:path";
import { gitFolderOf } from "./git-folder.ts";

/** Where git makes its locks, and whether also in the folders below. All that is in `objects` would be too much. */
const places = [
  { path: "", recursive: false },
  { path: "objects", recursive: false },
  { path: "objects/info", recursive: false },
  { path: "refs", recursive: true },
  { path: "logs", recursive: true },
];

/** Only a commit whose message is being written takes longer. */
const longestWorkMs = 3_600_000;

/**
 * Git that was killed leaves its locks behind, and does nothing more where it finds one. While any git is at work
 * in the checkout, such as a commit in a terminal whose message is being written, they stay. Only Linux tells that;
 * elsewhere their age has to.
 */
export async function removeStaleLocks(folder: string, platform = process.platform): Promise<void> {
  const gitFolder = gitFolderOf(folder);
  const locks: string[] = [];
  for (const { path, recursive } of places) {
    const place = join(gitFolder, path);
    const names = await readdir(place, { recursive }).catch(() => []);
    locks.push(...names.filter((name) => name.endsWith(".lock")).map((name) => join(place, name)));
  }
  const tells = platform === "linux";
  if (locks.length === 0 || (tells && (await isGitAtWork(folder)))) return;
  for (const lock of locks) {
    const made = (await stat(lock).catch(() => null))?.mtimeMs ?? 0;
    if (tells || Date.now() - made > longestWorkMs) await rm(lock, { force: true });
  }
}

async function isGitAtWork(folder: string): Promise<boolean> {
  for (const process of await readdir("/proc").catch(() => [])) {
    const name = await readFile(join("/proc", process, "comm"), "utf8").catch(() => "");
    if (!name.startsWith("git")) continue;
    const place = await readlink(join("/proc", process, "cwd")).catch(() => "");
    if (place === folder || place.startsWith(folder + sep)) return true;
  }
  return false;
}
