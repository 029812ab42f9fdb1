import { randomUUID } from "node:crypto";
import { cp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { flushFolder } from "#shared/device/flushed-files.ts";
import { parseRecord } from "#shared/json.ts";

/** In each copy: what it was made of. */
export const STAMP_FILE = ".tovane-bundle-stamp.json";

interface WantedCopy {
  /** The files that all partitions share. */
  sourceDir: string;
  targetDir: string;
  bundleHash: string;
  /** The runtime changes the files that it loads, each version in its own way. */
  runtimeVersion: string | number;
}

/** A partition runs an extension from a copy of its own. Answers the folder of that. */
export async function materializeExtensionRuntimeCopy(wanted: WantedCopy): Promise<string> {
  const { sourceDir, targetDir, bundleHash, runtimeVersion } = wanted;
  if (!sourceDir || !targetDir || !bundleHash) {
    throw new Error("Extension runtime copy requires sourceDir, targetDir, and bundleHash");
  }
  const stamp = await readStamp(targetDir);
  if (stamp?.bundleHash === bundleHash && stamp.runtimeVersion === runtimeVersion) return targetDir;
  const unfinished = `${targetDir}.tmp-${randomUUID()}`;
  await cp(sourceDir, unfinished, { recursive: true });
  await writeFile(join(unfinished, STAMP_FILE), JSON.stringify({ bundleHash, runtimeVersion }));
  await flushFolder(unfinished);
  await rm(targetDir, { recursive: true, force: true });
  await rename(unfinished, targetDir);
  return targetDir;
}

/** Removes the copies of a partition that it no longer runs, and what a broken copy has left. */
export async function pruneExtensionRuntimeCopies(root: string, keptIds: Iterable<string>) {
  const kept = new Set(keptIds);
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const gone = entries.filter((entry) => entry.isDirectory() && !kept.has(entry.name));
  await Promise.all(gone.map(({ name }) => rm(join(root, name), { recursive: true, force: true })));
}

async function readStamp(folder: string) {
  const text = await readFile(join(folder, STAMP_FILE), "utf8").catch(() => null);
  return parseRecord(text);
}
