import { chmodSync, readdirSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { entryAt } from "./disk-paths.ts";

const all = { recursive: true, force: true } satisfies Parameters<typeof rmSync>[1];

/** Removes what lies there, if anything does, also from folders that are closed to writing, as tools leave some. */
export async function removeTree(place: string): Promise<void> {
  try {
    await rm(place, all);
  } catch {
    openFolders(place);
    await rm(place, all);
  }
}

/** The same without a turn for others. */
export function removeTreeNow(place: string): void {
  try {
    rmSync(place, all);
  } catch {
    openFolders(place);
    rmSync(place, all);
  }
}

function openFolders(place: string) {
  if (!entryAt(place)?.isDirectory()) return;
  chmodSync(place, 0o700);
  for (const name of readdirSync(place)) openFolders(join(place, name));
}
