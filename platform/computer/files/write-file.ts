import { randomBytes } from "node:crypto";
import { renameSync, statSync } from "node:fs";
import { chmod, mkdir, readFile, realpath, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { contentHash } from "#shared/device/content-hash.ts";
import { guardDraft } from "#shared/device/process-guard.ts";
import { orExplain } from "./file-errors.ts";

/**
 * Replaces a file as a whole: whoever reads it, or a crash, finds the old content or the new one. Answers false, and
 * leaves it alone, when `replaces` is given and is not the `contentHash` of what it has by then.
 */
export async function writeWhole(path: string, data: Buffer, replaces?: string | null) {
  return orExplain("directory_not_found", replace(path, data, replaces));
}

async function replace(path: string, data: Buffer, replaces?: string | null): Promise<boolean> {
  // A link stays one.
  const target = await realpath(path).catch(() => path);
  const state = stateOf(target);
  const isMeant = () => replaces === undefined || stateOf(target) === state;
  if (replaces !== undefined) {
    const content = await readFile(target).catch(() => null);
    if (contentHash(content) !== replaces) return false;
  }
  const stats = await stat(target).catch(() => null);
  if (stats && !stats.isFile()) throw new Error(`"${path}" is no file.`);
  if (!stats) await makeFolder(dirname(target));
  const ending = `.${randomBytes(6).toString("hex")}.tmp`;
  // A name may have 255 bytes, and signs have up to four.
  const draft = join(dirname(target), `.${basename(target).slice(0, 50)}${ending}`);
  const release = guardDraft(draft);
  try {
    await writeFile(draft, data, { flag: "wx", flush: true });
    if (stats) await chmod(draft, stats.mode);
    const isFree = isMeant();
    // At once, or another write could come between the two.
    if (isFree) renameSync(draft, target);
    else await rm(draft);
    return isFree;
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    // The folder may be closed to us, and the file open.
    if (!stats || !["EACCES", "EPERM"].includes((error as NodeJS.ErrnoException).code ?? "")) {
      throw error;
    }
    const isFree = isMeant();
    if (isFree) await writeFile(target, data);
    return isFree;
  } finally {
    release();
  }
}

/** Differs once somebody has written to the file or replaced it. */
function stateOf(path: string): string | undefined {
  const stats = statSync(path, { bigint: true, throwIfNoEntry: false });
  return stats && `${stats.ino} ${stats.ctimeNs}`;
}

/** Node.js 20 tries for ever to make a folder and its parents where the system knows of none, as in /proc. */
async function makeFolder(folder: string): Promise<void> {
  if (await stat(folder).catch(() => null)) return;
  await makeFolder(dirname(folder));
  await mkdir(folder).catch((error) => {
    if (error.code !== "EEXIST") throw error;
  });
}
