import { mkdirSync } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { followPath, namesInPath, statsAt } from "#shared/device/disk-paths.ts";
import type { Places } from "../places.ts";
import { namingError } from "./file-errors.ts";

/** A folder in which the service changes something, and nothing beside it. */
export async function rootAt(places: Places, path: string): Promise<string> {
  const root = places.resolve(path);
  // What lies on a disk that is not plugged in must not pass for deleted.
  await stat(root).catch(() => {
    throw new Error(`The folder "${basename(root)}" can't be reached now.`);
  });
  return root;
}

/**
 * Due before `followPath`. A network disk may not answer for long, and nothing else goes on, such as a shell, while that
 * waits for it.
 */
export async function awaitDisk(root: string, path: string): Promise<void> {
  const names = namesInPath(path);
  if (names) await stat(join(root, ...names)).catch(() => null);
}

/** What lies there itself, be it a link. One above it that leads out of the folder leads nowhere. */
export function placeIn(root: string, path: string): string {
  const names = namesInPath(path) ?? [];
  const name = names.pop();
  const folder = name && followPath(root, names);
  if (!folder) throw new Error(`"${path}" leads to nothing in this folder.`);
  return join(folder, name);
}

/**
 * With those above it. Node.js 20 would try that for ever where the system knows of no such folder, as in /proc, and
 * where a disk says so of a name that it refuses.
 */
export function makeFolder(folder: string): void {
  if (statsAt(folder)) return;
  makeFolder(dirname(folder));
  try {
    mkdirSync(folder);
  } catch (error) {
    const isThere = (error as NodeJS.ErrnoException).code === "EEXIST";
    if (!isThere) throw namingError(error, dirname(folder));
  }
}
