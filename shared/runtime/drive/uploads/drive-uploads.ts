import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import type { FsMove } from "../../../types/realtime.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { FileChanges } from "../changes/file-changes.ts";
import { type FsPlace, parseFsNodeKey, splitFsPath } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import { UploadBatch, type UploadPlace } from "./upload-batch.ts";

/** A toast has room for so many names. */
const MAX_NAMES = 10;

/**
 * Puts files of this device into containers, one after another. None replaces what is there. A toast names
 * those that did not arrive; nothing here fails.
 */
export class DriveUploads {
  /** The file that is on its way. */
  @observableRef private accessor current: FsPlace | null = null;
  @observable private accessor waitingCount = 0;
  /** Those with files that have not been sent. */
  private readonly batches = new Set<UploadBatch>();
  private last: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly changes: Pick<FileChanges, "whenSettled">,
  ) {}

  get isUploading(): boolean {
    return this.waitingCount > 0;
  }

  /** Whether the file of this row is on its way, or one that a closed folder hides. */
  isUploadingTo({ key, isExpanded }: Pick<DriveFlatRow, "key" | "isExpanded">): boolean {
    const { containerId, path } = parseFsNodeKey(key) ?? { containerId: key, path: "" };
    if (this.current?.containerId !== containerId) return false;
    const isBelow = path === "" || this.current.path.startsWith(`${path}/`);
    return this.current.path === path || (isBelow && !isExpanded);
  }

  /**
   * A file with a path as its `webkitRelativePath` or name keeps its folders. `unreadable` names what was meant
   * to come too.
   */
  async upload(
    files: Iterable<File>,
    target: FsPlace,
    unreadable: readonly string[] = [],
  ): Promise<void> {
    const spaceId = this.runtime.space.currentSpaceId ?? "";
    // The list of an input is emptied with it.
    const all = [...files];
    const failed = [...unreadable];
    const batch = new UploadBatch(target);
    this.batches.add(batch);
    this.addWaiting(all.length);
    const uploading = this.last.then(async () => {
      for (const file of all) {
        const name = relativePathOf(file);
        const hasArrived = await this.send(spaceId, file, batch, name).catch(() => false);
        if (!hasArrived) failed.push(name);
        this.addWaiting(-1);
      }
      this.batches.delete(batch);
    });
    this.last = uploading;
    await uploading;
    const count = all.length + unreadable.length;
    if (failed.length > 0) this.runtime.toast.error(failureText(failed, count));
  }

  /** A file or folder has moved. */
  @action follow(move: FsMove) {
    for (const batch of this.batches) batch.follow(move);
  }

  private async send(
    spaceId: string,
    file: File,
    batch: UploadBatch,
    path: string,
  ): Promise<boolean> {
    const { fs } = this.runtime.drive.cache;
    const place = batch.placeOf(path);
    const { containerId } = place;
    const { dirPath, entryName: name } = splitFsPath(place.path);
    if (batch.isGone(path) || (await fs.hasEntry(containerId, dirPath, name))) return false;
    const entry = { name, type: "file", size: file.size } as const;
    this.setCurrent(place);
    await fs.applyDelta({ containerId, path: dirPath, added: [entry], deleted: [] });
    const answer = await this.post(spaceId, file, place).finally(() => this.setCurrent(null));
    if (answer === "arrived") {
      batch.noteArrival(path);
      return true;
    }
    // Its folder may be getting another name.
    await this.changes.whenSettled(containerId);
    const newPlace = batch.placeOf(path);
    await this.takeBack(newPlace);
    if (answer === "refused") return false;
    if (newPlace.folder !== place.folder || newPlace.containerId !== containerId) {
      return this.send(spaceId, file, batch, path);
    }
    batch.noteGone(path);
    return false;
  }

  private async post(spaceId: string, file: File, { containerId, folder, path }: UploadPlace) {
    const form = new FormData();
    for (const [name, value] of Object.entries({ containerId, folder, path }))
      form.set(name, value);
    form.set("file", file);
    try {
      const isFolderThere = await this.runtime.api.drive.driveUpload(spaceId, form);
      return isFolderThere ? "arrived" : "folder-gone";
    } catch {
      return "refused";
    }
  }

  /** The entry that stood for a file which did not arrive. */
  private async takeBack({ containerId, path }: FsPlace): Promise<void> {
    const { fs } = this.runtime.drive.cache;
    const { dirPath, entryName } = splitFsPath(path);
    await fs.applyDelta({ containerId, path: dirPath, added: [], deleted: [entryName] });
    // There may be one of that name after all.
    await fs.invalidateDirectory(containerId, dirPath);
  }

  @action private setCurrent(place: FsPlace | null) {
    this.current = place;
  }

  @action private addWaiting(count: number) {
    this.waitingCount += count;
  }
}

/** On some systems a name may have a "\", which would be a folder here. */
function relativePathOf({ name, webkitRelativePath }: File): string {
  return (webkitRelativePath || name).replaceAll("\\", "-");
}

function failureText(failed: readonly string[], count: number): string {
  const names = failed.slice(0, MAX_NAMES).join(", ") + (failed.length > MAX_NAMES ? ", …" : "");
  if (count === 1) return t`Failed to upload ${names}`;
  const succeeded = count - failed.length;
  return t`Uploaded ${succeeded}/${count} files. Failed: ${names}`;
}
