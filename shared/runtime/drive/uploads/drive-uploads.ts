import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { joinFsPath, parseFsNodeKey, splitFsPath } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";

export interface UploadTarget {
  containerId: string;
  /** Of the folder in it; empty for the container itself. */
  path: string;
}

/** A toast has room for so many names. */
const MAX_NAMES = 10;

/**
 * Puts files of this device into containers, one after another. None replaces what is there. A toast names
 * those that did not arrive; nothing here fails.
 */
export class DriveUploads {
  /** The file that is on its way. */
  @observableRef private accessor current: UploadTarget | null = null;
  @observable private accessor waitingCount = 0;
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly runtime: AppRuntime) {}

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
    target: UploadTarget,
    unreadable: readonly string[] = [],
  ): Promise<void> {
    const spaceId = this.runtime.space.currentSpaceId ?? "";
    // The list of an input is emptied with it.
    const all = [...files];
    const failed = [...unreadable];
    this.addWaiting(all.length);
    const uploading = this.last.then(async () => {
      for (const file of all) {
        const name = relativePathOf(file);
        const path = joinFsPath(target.path, name);
        const hasArrived = await this.send(spaceId, file, { ...target, path }).catch(() => false);
        if (!hasArrived) failed.push(name);
        this.addWaiting(-1);
      }
    });
    this.last = uploading;
    await uploading;
    const count = all.length + unreadable.length;
    if (failed.length > 0) this.runtime.toast.error(failureText(failed, count));
  }

  private async send(spaceId: string, file: File, place: UploadTarget): Promise<boolean> {
    const { api, drive } = this.runtime;
    const { fs } = drive.cache;
    const { containerId, path } = place;
    const { dirPath, entryName: name } = splitFsPath(path);
    if (await fs.hasEntry(containerId, dirPath, name)) return false;
    const form = new FormData();
    form.set("containerId", containerId);
    form.set("path", path);
    form.set("file", file);
    const directory = { containerId, path: dirPath };
    const entry = { name, type: "file", size: file.size } as const;
    this.setCurrent(place);
    try {
      await fs.applyDelta({ ...directory, added: [entry], deleted: [] });
      await api.drive.driveUpload(spaceId, form);
      return true;
    } catch {
      await fs.applyDelta({ ...directory, added: [], deleted: [name] });
      // There may be one of that name after all.
      await fs.invalidateDirectory(containerId, dirPath);
      return false;
    } finally {
      this.setCurrent(null);
    }
  }

  @action private setCurrent(place: UploadTarget | null) {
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
