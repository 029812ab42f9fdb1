import { type ChildProcess, execFile } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { mkdir, readdir, rename, rm } from "node:fs/promises";
import { constants, setPriority } from "node:os";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { flushFolder, replaceFile } from "#shared/device/flushed-files.ts";
import {
  baseVersionOf,
  type Choice,
  choiceFile,
  chosenProgram,
  launchers,
  versions,
} from "./chosen-program.ts";
import type { Release } from "./release.ts";

const unfinishedEnding = ".unfinished";

/**
 * Puts new versions of a program beside the old one, each whole before it has its name. Which one starts is a file of
 * one line, so that the program is whole at every moment.
 */
export class InstalledProgram {
  constructor(
    private readonly root: string,
    /** The program that runs now. */
    private readonly running: { version: string; resourcesPath: string },
  ) {}

  has(release: Release): boolean {
    return existsSync(this.folderOf(release));
  }

  async unpack(release: Release, archive: string) {
    const folder = this.folderOf(release);
    const unfinished = `${folder}${unfinishedEnding}`;
    await removeFolder(unfinished);
    await mkdir(unfinished, { recursive: true });
    try {
      const unpacking = promisify(execFile)("tar", ["-xzf", archive, "-C", unfinished]);
      giveWay(unpacking.child);
      await unpacking;
      await flushFolder(unfinished);
      await rename(unfinished, folder);
    } catch (error) {
      // A disk that is full of it would stay so.
      await removeFolder(unfinished);
      throw error;
    }
  }

  /** From the next start on this one runs. */
  choose(release: Release) {
    const { resourcesPath, version } = this.running;
    const base = baseVersionOf(this.root, resourcesPath, version);
    const choice: Choice = { folder: nameOf(release), base };
    replaceFile(choiceFile(this.root), JSON.stringify(choice));
  }

  /** All but the one that is loaded, the one that runs, and the one that would start now. */
  async removeOthers(loaded: Release | null) {
    const { resourcesPath, version } = this.running;
    const base = baseVersionOf(this.root, resourcesPath, version);
    const next = chosenProgram(this.root, base);
    if (![resourcesPath, next].includes(this.root) && this.isFirst(base)) await this.removeFirst();
    const kept = [loaded && nameOf(loaded), basename(resourcesPath), basename(next)];
    const folder = join(this.root, versions);
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (!entry.isDirectory() || kept.includes(entry.name)) continue;
      const old = join(folder, entry.name);
      // Half of one must not pass for a whole one.
      const unfinished = old.endsWith(unfinishedEnding) ? old : `${old}${unfinishedEnding}`;
      if (old !== unfinished) await rename(old, unfinished);
      await removeFolder(unfinished);
    }
  }

  /** False once somebody has installed another version over it, which starts next. Only its launchers tell. */
  private isFirst(version: string): boolean {
    const [launcher = ""] = Object.keys(launchers);
    return readFileSync(join(this.root, launcher), "utf8").includes(JSON.stringify(version));
  }

  /** Of the version that was installed first, only what starts the others stays. */
  private async removeFirst(folder = "") {
    const kept = [versions, ...Object.keys(launchers)];
    for (const name of await readdir(join(this.root, folder))) {
      const path = folder + name;
      if (kept.includes(path)) continue;
      if (kept.some((each) => each.startsWith(`${path}/`))) await this.removeFirst(`${path}/`);
      else await removeFolder(join(this.root, path));
    }
  }

  private folderOf(release: Release): string {
    return join(this.root, versions, nameOf(release));
  }
}

/** Nobody waits for such a process, and it would take its time from whoever works. */
function giveWay({ pid }: ChildProcess) {
  try {
    if (pid) setPriority(pid, constants.priority.PRIORITY_LOW);
  } catch {
    // It has ended already.
  }
}

/** Whoever unpacked there may have outlived a program that was killed, and still write. */
const removeFolder = (folder: string) =>
  rm(folder, { recursive: true, force: true, maxRetries: 9 });

/** A release that was released anew under the same version is another one. */
const nameOf = ({ version, sha512 }: Release) => `${version}-${sha512.slice(0, 12)}`;
