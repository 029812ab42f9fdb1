import { computerOffline } from "#shared/types/failure-codes.ts";
import { requireReach } from "../computers/current-caller.ts";
import type { DeviceFolder } from "../computers/device-folders.ts";
import { type FilePlace, fileNameOf } from "../files/file-place.ts";
import type { SpaceFiles } from "../files/space-files.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { type ChangedFile, type Content, isSame } from "./device-writes.ts";

/** The files of spaces, as a transaction reads and changes them. */
export type ChangeableFiles = Pick<
  SpaceFiles,
  "exists" | "isRunnable" | "obstacleTo" | "read" | "takeBack" | "write"
>;

/** For what works in such a transaction. */
export type ChangeParts = Pick<ServiceParts, "clock" | "database" | "rows"> & {
  files: ChangeableFiles;
};

/**
 * Runs a transaction that changes files, wherever they lie. It can't wait for devices. So it is rolled back and run again
 * when it has asked for a file that was not fetched yet, and once more when they have taken what it writes there: only
 * then it is saved. When it fails, they get back what they had.
 */
export async function changeFiles<Result>(
  parts: ServiceParts,
  work: (parts: ChangeParts) => Result,
): Promise<Result> {
  const { clock, database, rows } = parts;
  const files = new FilesWithDevices(parts);
  const unfinished = new Error("Devices have to be asked first.");
  try {
    for (;;) {
      files.forgetDrafts();
      try {
        return database.transaction(() => {
          const result = work({ clock, database, files, rows });
          if (!files.isSettled) throw unfinished;
          files.keepSent();
          return result;
        });
      } catch (error) {
        // Without all files at hand it may have failed for that alone.
        if (error !== unfinished && !files.isMissingSome) throw error;
      }
      await (files.isMissingSome ? files.fetchMissing() : files.sendDrafts());
    }
  } catch (error) {
    await files.takeBackSent();
    throw error;
  }
}

interface FetchedFile extends ChangedFile {
  /** Why it can't be changed now. */
  obstacle: string | null;
}

interface Draft {
  content: Content;
  /** Folders that are left empty go with it. */
  isTakenBack: boolean;
}

/** Files of the service, and what was fetched of those on devices. */
class FilesWithDevices implements ChangeableFiles {
  private readonly missing = new Map<string, FilePlace>();
  private readonly fetched = new Map<string, FetchedFile>();
  private readonly drafts = new Map<string, Draft>();

  constructor(private readonly parts: ServiceParts) {}

  get isMissingSome(): boolean {
    return this.missing.size > 0;
  }

  /** The devices have all that this run of the transaction writes. */
  get isSettled(): boolean {
    return !this.isMissingSome && this.unsent.length === 0;
  }

  exists(place: FilePlace): boolean {
    return this.folderOf(place) ? this.read(place) !== null : this.parts.files.exists(place);
  }

  obstacleTo(place: FilePlace): string | null {
    if (!this.folderOf(place)) return this.parts.files.obstacleTo(place);
    return this.fetchedAt(place)?.obstacle ?? null;
  }

  read(place: FilePlace): Content {
    if (!this.folderOf(place)) return this.parts.files.read(place);
    const draft = this.drafts.get(keyOf(place));
    return draft ? draft.content : (this.fetchedAt(place)?.found ?? null);
  }

  isRunnable(place: FilePlace): boolean {
    if (!this.folderOf(place)) return this.parts.files.isRunnable(place);
    return this.fetchedAt(place)?.isRunnable ?? false;
  }

  write(place: FilePlace, content: Content, options: { isRunnable?: boolean } = {}): void {
    if (this.folderOf(place)) {
      this.draft(place, { content, isTakenBack: false });
      const file = this.fetchedAt(place);
      if (file && options.isRunnable) file.isRunnable = true;
    } else this.parts.files.write(place, content, options);
  }

  takeBack(place: FilePlace): void {
    if (this.folderOf(place)) this.draft(place, { content: null, isTakenBack: true });
    else this.parts.files.takeBack(place);
  }

  forgetDrafts(): void {
    this.drafts.clear();
  }

  async fetchMissing(): Promise<void> {
    const places = [...this.missing];
    this.missing.clear();
    await Promise.all(
      places.map(async ([key, place]) => {
        const folder = this.folderOf(place);
        if (folder) this.fetched.set(key, await this.fetch(folder, place));
      }),
    );
  }

  async sendDrafts(): Promise<void> {
    for (const { key, file, content, isTakenBack } of this.unsent) {
      // Somebody has written there meanwhile, so it is fetched again.
      if (!(await this.parts.deviceWrites.write(file, content))) this.fetched.delete(key);
      else if (isTakenBack) await this.parts.deviceFolders.removeEmptyAbove(file.folder, file.path);
    }
  }

  /** With the transaction. */
  keepSent(): void {
    this.parts.deviceWrites.forget(this.fetched.values());
  }

  takeBackSent(): Promise<void> {
    return this.parts.deviceWrites.takeBack(this.fetched.values());
  }

  /** An earlier run may have written what this one leaves alone. */
  private get unsent() {
    return [...this.fetched].flatMap(([key, file]) => {
      const draft = this.drafts.get(key) ?? { content: file.found, isTakenBack: false };
      return isSame(file.sent, draft.content) ? [] : [{ key, file, ...draft }];
    });
  }

  private folderOf({ spaceId, containerId }: FilePlace): DeviceFolder | null {
    return containerId ? this.parts.deviceFolders.find(spaceId, containerId) : null;
  }

  private fetchedAt(place: FilePlace): FetchedFile | undefined {
    const file = this.fetched.get(keyOf(place));
    if (!file) this.missing.set(keyOf(place), place);
    return file;
  }

  private draft(place: FilePlace, draft: Draft) {
    const obstacle = this.obstacleTo(place);
    if (obstacle) throw new Refusal(409, `${obstacle}.`);
    this.drafts.set(keyOf(place), draft);
  }

  private async fetch(folder: DeviceFolder, place: FilePlace): Promise<FetchedFile> {
    const { deviceFolders } = this.parts;
    try {
      requireReach();
      const path = await deviceFolders.follow(folder, place.path);
      const stats = await deviceFolders.stat(folder, path);
      const found = stats && (await deviceFolders.read(folder, path, stats));
      const isRunnable = stats?.isRunnable;
      return { folder, path, obstacle: null, found, sent: found, isRunnable };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const isOffline = error.message === computerOffline;
      const obstacle = isOffline
        ? `${fileNameOf(place)} lies on a computer that is offline`
        : `${fileNameOf(place)} can't be changed: ${error.message.replace(/\.$/, "")}`;
      return { folder, path: place.path, obstacle, found: null, sent: null };
    }
  }
}

function keyOf({ containerId, path }: FilePlace): string {
  return `${containerId}/${path}`;
}
