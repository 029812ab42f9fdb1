import { plural, t } from "@lingui/core/macro";
import { action, compareStructural, observable, observableRef, reaction } from "mobx";
import { isNetworkError } from "../../../../http/network-error.ts";
import { joinList } from "../../../../locale/lists.ts";
import type { FsEntry } from "../../../../sync/fs-entry.ts";
import { nameTakenText } from "../../../../types/failure-codes.ts";
import type { FsMove } from "../../../../types/realtime.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { AuthRequiredError, hasCode } from "../../../ground/api/responses.ts";
import { tellOfUnstoredWork } from "../../../ground/page/unstored-work.ts";
import { tellUser } from "../../../ground/toasts/tell-user.ts";
import { failToRead } from "../../file-client.ts";
import type { FileChanges } from "../changes/file-changes.ts";
import { takenText } from "../changes/taken-names.ts";
import type { DroppedContent } from "../dragging/file-drops.ts";
import { type FsPlace, parseFsNodeKey, splitFsPath } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import { UploadBatch, type UploadPlace } from "./upload-batch.ts";

/** A toast has room for so many names. */
const maxNames = 10;

/** A file, or an empty folder. */
interface Uploaded {
  /** In the folder that all go to. */
  path: string;
  file: File | null;
}

/** "taken" when there is something of that name. */
type UploadEnd = "arrived" | "taken" | "failed";

/** Whether all has arrived. What did not reach the service still can, by "Retry". */
export type UploadAnswer = "arrived" | "refused" | "unreached";

interface UploadOptions extends Omit<DroppedContent, "files"> {
  /** By default the open one. */
  spaceId: string;
  onRetry(answer: Promise<UploadAnswer>): void;
}

/**
 * Puts files of this device into containers, one after another. None replaces what is there. A toast names
 * those that did not arrive; nothing here fails.
 */
export class DriveUploads {
  /** The file that is on its way. */
  @observableRef private accessor current: FsPlace | null = null;
  /** Until it has been sent, or given up. */
  private readonly waiting = observable.set<Uploaded>([], { deep: false });
  /** Batches with files that are still to be sent, if only by "Retry". */
  private readonly batches = new Set<UploadBatch>();
  private last: Promise<unknown> = Promise.resolve();
  /** Why the service did not take the last file. */
  private failure: unknown = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly changes: Pick<FileChanges, "turns" | "whenSettled"> & {
      arriving: Iterable<FsPlace>;
    },
  ) {
    tellOfUnstoredWork(runtime, () => this.isUploading || changes.turns.isAwaited);
    const { session } = runtime;
    reaction(
      () => [session.ownerId, session.user?.id],
      () => this.endAll(),
      { equals: compareStructural },
    );
  }

  get isUploading(): boolean {
    return this.waiting.size > 0;
  }

  /** Of the files that would end with the page, also of those that are to go from one container to another. */
  get names(): string[] {
    return [...Array.from(this.waiting, ({ path }) => path), ...this.changes.turns.waitingNames];
  }

  /** Whether the file of this row is on its way, be it from another container, or one that a closed folder hides. */
  isUploadingTo({ key, isExpanded }: Pick<DriveFlatRow, "key" | "isExpanded">): boolean {
    const { containerId, path } = parseFsNodeKey(key) ?? { containerId: key, path: "" };
    return [this.current, ...this.changes.arriving].some((place) => {
      if (place?.containerId !== containerId) return false;
      const isBelow = path === "" || place.path.startsWith(`${path}/`);
      return place.path === path || (isBelow && !isExpanded);
    });
  }

  /**
   * A file with a path as its `webkitRelativePath` or name keeps its folders. `unreadable` names what was meant
   * to come too.
   */
  async upload(
    files: Iterable<File>,
    target: FsPlace,
    {
      spaceId = this.runtime.space.currentSpaceId ?? "",
      emptyFolders = [],
      unreadable = [],
      onRetry,
    }: Partial<UploadOptions> = {},
  ): Promise<UploadAnswer> {
    // The list of an input is emptied with it.
    const all: Uploaded[] = [...files].map((file) => ({ path: relativePathOf(file), file }));
    for (const path of emptyFolders) all.push({ path: withoutBackslash(path), file: null });
    return this.sendAll(all, new UploadBatch(spaceId, target), unreadable, onRetry);
  }

  /** A file or folder has moved. */
  @action follow(move: FsMove) {
    for (const batch of this.batches) batch.follow(move);
  }

  private async sendAll(
    all: readonly Uploaded[],
    batch: UploadBatch,
    unreadable: readonly string[],
    onRetry?: UploadOptions["onRetry"],
  ): Promise<UploadAnswer> {
    const failed = [...unreadable];
    const taken: string[] = [];
    const left: Uploaded[] = [];
    let failure: unknown = null;
    const { session } = this.runtime;
    const { ownerId } = session;
    this.batches.add(batch);
    batch.forgetGone();
    this.awaitAll(all);
    const sendNext = async (uploaded: Uploaded) => {
      this.failure = null;
      const end = await this.send(uploaded, batch).catch(() => "failed");
      if (end !== "arrived") failed.push(uploaded.path);
      if (end === "taken") taken.push(uploaded.path);
      if (end === "failed") left.push(uploaded);
      failure = this.failure ?? failure;
      this.endWaiting(uploaded);
    };
    for (const uploaded of all) {
      // Whoever adds a picture to a document waits for one of a thousand photos, not for all of them.
      this.last = this.last.then(() => sendNext(uploaded));
      await this.last;
      if (session.ownerId !== ownerId) return "refused";
    }
    if (left.length === 0) this.batches.delete(batch);
    // A search finds only what lies in folders that have been listed.
    const hasFolders = all.some(({ path }) => path.includes("/"));
    if (hasFolders && batch.spaceId === this.runtime.space.currentSpaceId) {
      this.runtime.fs.openContainer(batch.target.containerId).catch(() => {});
    }
    if (failed.length === 0) return "arrived";
    const count = all.length + unreadable.length;
    const hint = taken.length > 0 && otherFilesText(taken.length);
    const reason = failure !== null && failureText(failure);
    const retry = () => {
      const answer = this.sendAll(left, batch, [], onRetry);
      onRetry?.(answer);
    };
    // Who has sent files for hours is seldom there when the last one has arrived.
    tellUser(this.runtime, {
      type: "error",
      message: taken.length === count ? takenText(taken) : failedText(failed, count),
      description: [hint, reason].filter(Boolean).join("\n") || undefined,
      // Also where their folder is gone: somebody may bring it back out of the trash.
      actions: left.length > 0 ? [{ id: "retry", label: t`Retry`, onClick: retry }] : [],
      // The same names may have been on their way to another folder.
      isOwnOffer: left.length > 0,
    });
    return isNetworkError(failure) ? "unreached" : "refused";
  }

  private async send(uploaded: Uploaded, batch: UploadBatch): Promise<UploadEnd> {
    const { path, file } = uploaded;
    const { fs } = this.runtime.drive.cache;
    const place = batch.placeOf(path);
    const { containerId } = place;
    const { dirPath, entryName: name } = splitFsPath(place.path);
    if (batch.isGone(path)) return "failed";
    const taken = await this.runtime.fs.findTaken(containerId, dirPath, [name]);
    if (taken.size > 0) return !file && taken.get(name) === "dir" ? "arrived" : "taken";
    const entry: FsEntry = file ? { name, type: "file", size: file.size } : { name, type: "dir" };
    this.setCurrent(place);
    const endExpecting = await fs.expect(containerId, dirPath, entry);
    const answer = await this.post(file, place, batch);
    endExpecting();
    this.setCurrent(null);
    if (answer === "arrived") {
      batch.noteArrival(path);
      return "arrived";
    }
    // Its folder may be getting another name.
    await this.changes.whenSettled(place);
    const newPlace = batch.placeOf(path);
    await this.takeBack(newPlace);
    if (answer === "taken") await this.readNames(newPlace, batch).catch(() => {});
    if (answer !== "folder-gone") return answer;
    let hasMoved = newPlace.folder !== place.folder || newPlace.containerId !== containerId;
    try {
      hasMoved ||= await this.followUnheard(place, batch);
    } catch (error) {
      this.failure = error;
      return "failed";
    }
    if (hasMoved) return this.send(uploaded, batch);
    batch.noteGone(path);
    return "failed";
  }

  /** Others may have moved the folder while this device slept. Answers whether the batch has gone along. */
  private async followUnheard(
    { containerId, folder }: UploadPlace,
    batch: UploadBatch,
  ): Promise<boolean> {
    const from = { containerId, path: folder };
    const api = new DriveApi(this.runtime.api);
    const to = folder ? await api.driveFindMoved(batch.spaceId, from) : null;
    if (to) batch.follow({ from, to });
    return to !== null;
  }

  private async post(
    file: File | null,
    place: UploadPlace,
    batch: UploadBatch,
  ): Promise<UploadEnd | "folder-gone"> {
    try {
      const isFolderThere = await this.put(file, place, batch);
      return isFolderThere ? "arrived" : "folder-gone";
    } catch (error) {
      if (hasCode(error, nameTakenText)) return "taken";
      this.failure = error;
      return "failed";
    }
  }

  private async put(file: File | null, place: UploadPlace, batch: UploadBatch): Promise<boolean> {
    const { spaceId } = batch;
    const drive = new DriveApi(this.runtime.api);
    // To send one that has gone, such as with its stick, fails as without a network. A slice of it is only empty.
    const reader = file?.stream().getReader();
    await reader?.read().catch(failToRead);
    void reader?.cancel();
    // Each wait before may have lasted until somebody else was here, in whose name it would go out.
    if (!this.batches.has(batch)) throw new AuthRequiredError();
    if (!file) return drive.driveUploadFolder(spaceId, place);
    const form = new FormData();
    for (const [name, value] of Object.entries(place)) form.set(name, value);
    form.set("lastModified", `${file.lastModified}`);
    form.set("file", file);
    return drive.driveUpload(spaceId, form);
  }

  /** The entry that stood for a file which did not arrive. */
  private async takeBack({ containerId, path }: FsPlace): Promise<void> {
    const { fs } = this.runtime.drive.cache;
    const { dirPath, entryName } = splitFsPath(path);
    await fs.applyDelta({ containerId, path: dirPath, added: [], deleted: [entryName] });
    // There may be one of that name after all.
    await fs.invalidateDirectory(containerId, dirPath);
  }

  /** Who sends a folder once more, for the rest of it, has most of its files there. None but the first is sent in vain. */
  private async readNames({ containerId, path }: FsPlace, { refusing }: UploadBatch) {
    const { drive, fs } = this.runtime;
    const { dirPath } = splitFsPath(path);
    if (refusing.has(dirPath)) return;
    refusing.add(dirPath);
    await fs.loadDirectory(containerId, dirPath);
    const next = async () => {
      const state = await drive.cache.fs.readCachedState(containerId, dirPath);
      return state?.hasMore ? state.cursor : null;
    };
    while (await next()) await fs.loadNextPage(containerId, dirPath);
  }

  @action private setCurrent(place: FsPlace | null) {
    this.current = place;
  }

  @action private awaitAll(all: readonly Uploaded[]) {
    for (const uploaded of all) this.waiting.add(uploaded);
  }

  /** Their user has gone. What is still to be sent fails, and nobody else waits for the file that is on its way. */
  @action private endAll() {
    this.batches.clear();
    this.waiting.clear();
    this.changes.turns.endAll();
    this.last = Promise.resolve();
  }

  @action private endWaiting(uploaded: Uploaded) {
    this.waiting.delete(uploaded);
  }
}

/** On some systems a name may have a "\", which is a folder on others. */
function withoutBackslash(path: string): string {
  return path.replaceAll("\\", "-");
}

function relativePathOf({ name, webkitRelativePath }: File): string {
  return withoutBackslash(webkitRelativePath || name);
}

/** Cameras give the same names again and again. */
function otherFilesText(count: number): string {
  return plural(count, {
    one: "# name is taken, maybe by another file. A new folder takes yours.",
    other: "# names are taken, maybe by other files. A new folder takes yours.",
  });
}

function failedText(failed: readonly string[], count: number): string {
  const names = joinList(failed.length > maxNames ? [...failed.slice(0, maxNames), "…"] : failed);
  if (count === 1) return t`Failed to upload ${names}`;
  const succeeded = count - failed.length;
  return t`Uploaded ${succeeded}/${count} files. Failed: ${names}`;
}
