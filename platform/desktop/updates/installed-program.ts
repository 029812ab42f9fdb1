import { execFile } from "node:child_process";
import { existsSync, renameSync, writeFileSync } from "node:fs";
import { mkdir, readdir, rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { baseVersionOf, type Choice, choiceFile, VERSIONS } from "./chosen-program.ts";
import type { Release } from "./release.ts";

/**
 * Puts new versions of a program beside the old one, each whole before it has its name. Which one starts is a file of
 * one line, so that the program is whole at every moment.
 */
export class InstalledProgram {
  constructor(
    private readonly root: string,
    /** That which runs now. */
    private readonly running: { version: string; resourcesPath: string },
  ) {}

  has(release: Release): boolean {
    return existsSync(this.folderOf(release));
  }

  async unpack(release: Release, archive: string) {
    const folder = this.folderOf(release);
    const unfinished = `${folder}.unfinished`;
    await rm(unfinished, { recursive: true, force: true });
    await mkdir(unfinished, { recursive: true });
    await promisify(execFile)("tar", ["-xzf", archive, "-C", unfinished]);
    await rename(unfinished, folder);
    await this.removeOthers(release);
  }

  /** From the next start on this one runs. */
  choose(release: Release) {
    const { resourcesPath, version } = this.running;
    const base = baseVersionOf(this.root, resourcesPath, version);
    const choice: Choice = { folder: nameOf(release), base };
    const unfinished = `${choiceFile(this.root)}.unfinished`;
    writeFileSync(unfinished, JSON.stringify(choice), { flush: true });
    renameSync(unfinished, choiceFile(this.root));
  }

  /** All but this one and the one that runs. */
  private async removeOthers(release: Release) {
    const folder = join(this.root, VERSIONS);
    const kept = [nameOf(release), basename(this.running.resourcesPath)];
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (!entry.isDirectory() || kept.includes(entry.name)) continue;
      await rm(join(folder, entry.name), { recursive: true, force: true });
    }
  }

  private folderOf(release: Release): string {
    return join(this.root, VERSIONS, nameOf(release));
  }
}

/** One that was released anew under the same version is another one. */
const nameOf = ({ version, sha512 }: Release) => `${version}-${sha512.slice(0, 12)}`;
