import { type ChildProcess, execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { accessSync, existsSync } from "node:fs";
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

/** What `nameOf` answers. A folder of this name may have been there before the program, with other things in it. */
const ownName = /^\d+\.\d+\.\d+.*-[0-9a-f]{12}(\..*unfinished)?$/;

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
    // Another program of this installation may unpack it at the same time.
    const unfinished = `${folder}.${randomUUID()}${unfinishedEnding}`;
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
      if (!this.has(release)) throw error;
    }
  }

  /** From the next start on this one runs. Throws when another program has removed it for a newer one. */
  choose(release: Release) {
    accessSync(this.folderOf(release));
    const { resourcesPath, version } = this.running;
    const base = baseVersionOf(this.root, resourcesPath, version);
    const choice: Choice = { folder: nameOf(release), base };
    replaceFile(choiceFile(this.root), JSON.stringify(choice));
  }

  /**
   * All but the one that is loaded, the one that would start now, and those that still run. The version that was installed
   * first stays too: nobody knows all of its files, and around them lie those of the user.
   */
  async removeOthers(loaded: Release | null) {
    const { resourcesPath, version } = this.running;
    const base = baseVersionOf(this.root, resourcesPath, version);
    const next = chosenProgram(this.root, base);
    const kept = [loaded && nameOf(loaded), basename(resourcesPath), basename(next)];
    const folder = join(this.root, versions);
    for (const name of await readdir(folder)) {
      const old = join(folder, name);
      if (!ownName.test(name) || kept.includes(name) || (await isInUse(old))) continue;
      // Half of one must not pass for a whole one.
      const unfinished = old.endsWith(unfinishedEnding) ? old : `${old}${unfinishedEnding}`;
      if (old !== unfinished) await rename(old, unfinished);
      await removeFolder(unfinished);
    }
  }

  private folderOf(release: Release): string {
    return join(this.root, versions, nameOf(release));
  }
}

/**
 * Whether something runs from there: each program holds its own script open. Of those of older versions only the
 * libraries tell, as that for shells. Only Linux knows.
 */
async function isInUse(program: string): Promise<boolean> {
  const files = [...Object.values(launchers), "node_modules/"].map((path) => join(program, path));
  const script =
    '{ cat /proc/[0-9]*/maps; ls -l /proc/[0-9]*/fd; } 2>/dev/null | grep -m1 -F -e "$1" || :';
  const { stdout } = await promisify(execFile)("/bin/sh", ["-c", script, "sh", files.join("\n")]);
  return stdout !== "";
}

/** Nobody waits for such a process, and it would take its time from whoever works. */
function giveWay({ pid }: ChildProcess) {
  try {
    if (pid) setPriority(pid, constants.priority.PRIORITY_LOW);
  } catch {
    // It has ended already.
  }
}

/** Whoever unpacks there may still write, also when its program was killed. */
const removeFolder = (folder: string) =>
  rm(folder, { recursive: true, force: true, maxRetries: 9 });

/** A release that was released anew under the same version is another one. */
const nameOf = ({ version, sha512 }: Release) => `${version}-${sha512.slice(0, 12)}`;
