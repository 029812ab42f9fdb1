import { randomBytes } from "node:crypto";
import { readFileSync, renameSync, rmSync } from "node:fs";
import { chmod, mkdir, realpath, rm, stat, utimes, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { contentHash } from "#shared/device/content-hash.ts";
import { guardDraft } from "#shared/device/process-guard.ts";
import type { ComputerMethods } from "#shared/types/computer-line.ts";
import { nameTakenText } from "#shared/types/failure-codes.ts";
import { orExplain } from "./file-errors.ts";

type WriteOptions = Pick<
  ComputerMethods["fs.write"]["params"],
  "replaces" | "isRunnable" | "modifiedAt"
>;

/**
 * Replaces a file as a whole: whoever reads it, or a crash, finds the old content or the new one. Answers false when it
 * no longer has the content of which the hash is given, and leaves it alone then.
 */
export async function writeWhole(
  path: string,
  data: Buffer,
  options: WriteOptions = {},
): Promise<boolean> {
  return orExplain("directory_not_found", replace(path, data, options));
}

async function replace(path: string, data: Buffer, options: WriteOptions) {
  const { replaces, isRunnable, modifiedAt } = options;
  // A link stays one.
  const target = await realpath(path).catch(() => path);
  const hasChanged = () => replaces !== undefined && contentHash(contentOf(target)) !== replaces;
  if (hasChanged()) return false;
  const stats = await stat(target).catch(() => null);
  if (stats && !stats.isFile()) throw new Error(nameTakenText);
  if (!stats) await makeFolder(dirname(target));
  const ending = `.${randomBytes(6).toString("hex")}.tmp`;
  // A name may have 255 bytes, and signs have up to four.
  const draft = join(dirname(target), `.${basename(target).slice(0, 50)}${ending}`);
  const release = guardDraft(draft);
  try {
    const mode = isRunnable ? 0o777 : 0o666;
    await writeFile(draft, data, { flag: "wx", flush: true, mode });
    if (stats) await chmod(draft, stats.mode);
    if (modifiedAt !== undefined) {
      // A disk in a network may take none.
      await utimes(draft, new Date(), modifiedAt / 1000).catch(() => {});
    }
    // Somebody may have written there meanwhile. From here on nobody gets a turn.
    const isFree = !hasChanged();
    if (isFree) renameSync(draft, target);
    else rmSync(draft);
    return isFree;
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    // The folder may be closed to us, and the file open.
    if (!stats || !["EACCES", "EPERM"].includes((error as NodeJS.ErrnoException).code ?? "")) {
      throw error;
    }
    if (hasChanged()) return false;
    await writeFile(target, data);
    return true;
  } finally {
    release();
  }
}

/** Null where no file lies. */
function contentOf(path: string): Buffer | null {
  try {
    return readFileSync(path);
  } catch {
    return null;
  }
}

/** Node.js 20 tries for ever to make a folder and its parents where the system knows of none, as in /proc. */
async function makeFolder(folder: string): Promise<void> {
  if (await stat(folder).catch(() => null)) return;
  await makeFolder(dirname(folder));
  await mkdir(folder).catch((error) => {
    if (error.code !== "EEXIST") throw error;
  });
}
