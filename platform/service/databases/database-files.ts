import {
  constants,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { entryAt } from "#shared/device/disk-paths.ts";
import { flushFolder, flushFolderNow } from "#shared/device/flushed-files.ts";
import { requireRoom } from "../full-disk.ts";

/** The files of an empty database, which the build leaves beside this program: Postgres takes seconds to make them. */
const emptyDatabase = join(import.meta.dirname, "empty-database");

const copyEveryMs = 86_400_000;

/** The service removes them. */
export const damagedEnding = ".damaged";

/**
 * What the disk has of one database, all in places that begin with its folder. Postgres never waits for the disk here,
 * so a loss of power can leave half of what it has written. For that they are copied once a day, while nobody is at work.
 */
export class DatabaseFiles {
  private readonly copy: string;
  private readonly damaged: string;
  /** What clients are told as long as the damaged files are there. */
  private readonly noticeFile: string;

  constructor(readonly folder: string) {
    this.copy = `${folder}.copy`;
    this.damaged = `${folder}${damagedEnding}`;
    this.noticeFile = join(this.damaged, "notice");
  }

  get notice(): string | null {
    return existsSync(this.noticeFile) ? readFileSync(this.noticeFile, "utf8") : null;
  }

  /** Makes the files where there are none. The answer is to be called once Postgres has started on them. */
  prepare(): () => void {
    // Postgres can't go on with half of its files.
    const unfinishedMark = `${this.folder}.unfinished`;
    if (existsSync(unfinishedMark)) remove(this.folder);
    if (!existsSync(this.folder)) {
      mkdirSync(dirname(this.folder), { recursive: true, mode: 0o700 });
      writeFileSync(unfinishedMark, "");
      // With a copy they were on their way here when the power failed.
      const source = [this.copy, emptyDatabase].find((place) => existsSync(place));
      if (source) copyTree(source, this.folder);
    }
    return () => remove(unfinishedMark);
  }

  /** Of "ALTER SYSTEM" Postgres accepts what it can't start with, such as the name of a library that is not here. */
  dropSettings(complaint: string): void {
    const settings = join(this.folder, "postgresql.auto.conf");
    if (!existsSync(settings)) return;
    renameSync(settings, `${settings}.dropped`);
    console.error(`${this.folder}: ${complaint}. It is tried without the settings of its clients.`);
  }

  /** Settles once the disk has them. A copy that is due is made before this returns, so that Postgres can go on then. */
  async save(): Promise<void> {
    const unfinished = `${this.copy}.unfinished`;
    const earlier = `${this.copy}.earlier`;
    const copiedAt = entryAt(this.copy)?.mtimeMs ?? 0;
    // By a clock that was ahead, the last one is of a day to come.
    const isDue = Math.abs(Date.now() - copiedAt) >= copyEveryMs;
    const attempt = (step: () => void) => {
      try {
        step();
      } catch (error) {
        remove(unfinished);
        console.error(`The database in ${this.folder} could not be copied: ${error}`);
      }
    };
    if (isDue) {
      attempt(() => {
        remove(unfinished);
        copyTree(this.folder, unfinished, (place) => {
          requireRoom(dirname(place), statSync(place).size);
          return true;
        });
      });
    }
    await flushFolder(this.folder);
    // It has failed, or the end of this process has overtaken it.
    if (!isDue || !existsSync(unfinished)) return;
    attempt(() => {
      // At no time there is half of one: this process may be killed.
      remove(earlier);
      if (existsSync(this.copy)) renameSync(this.copy, earlier);
      renameSync(unfinished, this.copy);
      remove(earlier);
    });
  }

  /** Has the copy take the place of damaged files, if Postgres `canStart` on it. Else all stays as it is. */
  async restore(damage: string, canStart: (folder: string) => Promise<void>): Promise<void> {
    const restored = `${this.folder}.restored`;
    remove(restored);
    const copiedAt = entryAt(this.copy)?.mtime;
    if (!copiedAt) throw new Error(`${damage}. There is no copy yet.`);
    copyTree(this.copy, restored);
    await canStart(restored);
    flushFolderNow(restored);
    const text = `The files of this database were damaged. Since ${minute(new Date())} it goes on with a copy of ${minute(copiedAt)}.`;
    console.error(
      `${this.folder}: ${damage}. ${text} The damaged files lie beside it for 14 days.`,
    );
    mkdirSync(this.damaged, { recursive: true });
    writeFileSync(this.noticeFile, text);
    renameSync(this.folder, join(this.damaged, String(Date.now())));
    renameSync(restored, this.folder);
  }
}

function copyTree(from: string, to: string, filter?: (place: string) => boolean) {
  cpSync(from, to, { recursive: true, mode: constants.COPYFILE_FICLONE, filter });
}

function remove(place: string) {
  rmSync(place, { recursive: true, force: true });
}

function minute(time: Date): string {
  return `${time.toISOString().slice(0, 16).replace("T", " ")} UTC`;
}
