import { plural, t } from "@lingui/core/macro";
import { observable, runInAction } from "mobx";
import { grouped } from "../../../../grouped.ts";
import { lastPathSegment } from "../../../../last-path-segment.ts";
import type { FsEntry, FsEntryType } from "../../../../sync/fs-entry.ts";
import { computerOffline } from "../../../../types/failure-codes.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi, type TrashedPlace } from "../../../ground/api/drive-api.ts";
import { codeText, failureText } from "../../../ground/api/failure-text.ts";
import { codeOf } from "../../../ground/api/responses.ts";
import { followMovedFile } from "../../places/follow-moved-file.ts";
import { type FsPlace, fsNodeKey, joinFsPath, parseFsNodeKey, splitFsPath } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import type { DriveTree } from "../tree/drive-tree.ts";
import { connectedFolderText } from "./connected-folder-text.ts";
import { ContainerQueues } from "./container-queues.ts";
import { TransferTurns } from "./transfer-turns.ts";

/** Of a toast with two sentences. */
const readingMs = 10_000;

/** The reasons of the service as it gives them, by the paths that it has left where they were. `codeText` words them. */
export type Refusals = ReadonlyMap<string, string>;

/** A file or folder that is to go, with what brings it back to the list. */
interface ListedFile {
  containerId: string;
  path: string;
  dirPath: string;
  entry: FsEntry;
}

interface ToldMoves {
  containerId: string;
  /** From which folder to which other one; null for a new name. */
  way: string | null;
  moves: Map<string, string>;
}

/**
 * Changes files and folders of containers. A change shows at once, and goes when the service refuses it; a
 * toast tells so. Nothing here fails.
 */
export class FileChanges {
  /** Where what is being moved or copied out of other containers will lie. */
  readonly arriving = observable.set<FsPlace>([], { deep: false });
  readonly turns = new TransferTurns();
  private readonly queues = new ContainerQueues();
  /** Moves that the service has told of, while earlier ones are written. */
  private readonly told: ToldMoves[] = [];
  private isShowingTold = false;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly tree: DriveTree,
  ) {}

  isBusy(containerId: string): boolean {
    return this.queues.isBusy(containerId);
  }

  /** Once the service has made all changes so far, and has carried away what lies there and is on its way. */
  whenSettled({ containerId, path }: FsPlace): Promise<void> {
    return this.queues.run(containerId, [path], async () => {});
  }

  async create(
    containerId: string,
    dirPath: string,
    name: string,
    type: FsEntryType,
  ): Promise<void> {
    const { api, drive, toast } = this.runtime;
    const { spaceId } = this;
    const { fs } = drive.cache;
    const path = joinFsPath(dirPath, name);
    await fs.addEntries(containerId, dirPath, [{ name, type }]);
    try {
      await this.queues.run(containerId, [path], () =>
        new DriveApi(api).driveCreateFsEntry(spaceId, containerId, path, type),
      );
    } catch (error) {
      toast.error(failureText(error));
      await fs.deleteEntries(containerId, dirPath, [name]);
      await fs.invalidateDirectory(containerId, dirPath);
    }
  }

  async rename(containerId: string, from: string, to: string): Promise<void> {
    const refusals = await this.move(containerId, new Map([[from, to]]));
    if (refusals.size > 0) this.runtime.toast.error(t`Rename failed`);
  }

  /** Within the container, with all that lies below. Answers what the service has refused. */
  async move(containerId: string, moves: ReadonlyMap<string, string>): Promise<Refusals> {
    const { api, drive } = this.runtime;
    const { spaceId } = this;
    await this.showMoves(containerId, moves);
    const rename = () => new DriveApi(api).driveRenameFsEntries(spaceId, containerId, moves);
    const refusals = await this.queues.run(containerId, [...moves].flat(), () =>
      refusingAll(moves.keys(), rename),
    );
    const undone = new Map([...refusals.keys()].map((from) => [moves.get(from) ?? "", from]));
    for (const [from, to] of moves) {
      if (refusals.has(from)) continue;
      followMovedFile(this.runtime, {
        from: { containerId, path: from },
        to: { containerId, path: to },
      });
    }
    // The service may have been asked too early for what lies there.
    if (undone.size < moves.size) this.tree.loader.retryFailed();
    if (undone.size > 0) await this.showMoves(containerId, undone);
    for (const dirPath of new Set([...undone].flat().map((path) => splitFsPath(path).dirPath))) {
      await drive.cache.fs.invalidateDirectory(containerId, dirPath);
    }
    return refusals;
  }

  /**
   * For what the service tells of. It names each file by itself, and with each write all open folders are read anew: so
   * those that have gone from one folder to another meanwhile are written together.
   */
  async showTold(containerId: string, from: string, to: string): Promise<void> {
    const [source, target] = [splitFsPath(from).dirPath, splitFsPath(to).dirPath];
    const way = source === target ? null : `${fsNodeKey(containerId, source)}\0${target}`;
    const last = this.told.at(-1);
    if (way && last?.way === way && !last.moves.has(from)) last.moves.set(from, to);
    else this.told.push({ containerId, way, moves: new Map([[from, to]]) });
    if (this.isShowingTold) return;
    this.isShowingTold = true;
    for (let next = this.told.shift(); next; next = this.told.shift()) {
      await this.showMoves(next.containerId, next.moves).catch(() => {});
    }
    this.isShowingTold = false;
  }

  /** In the cache and the rows. */
  async showMoves(containerId: string, moves: ReadonlyMap<string, string>): Promise<void> {
    await this.runtime.drive.cache.fs.moveEntries(containerId, moves);
    const keyOf = (path: string) => fsNodeKey(containerId, path);
    const keys = new Map([...moves].map(([from, to]) => [keyOf(from), keyOf(to)]));
    this.tree.followMoves(keys);
  }

  /**
   * Into a folder of another container. It shows there at once, as being on its way. Once its user has left, nothing is told
   * of it any more.
   */
  async transfer(
    operation: "move" | "copy",
    containerId: string,
    paths: readonly string[],
    target: FsPlace,
  ): Promise<Refusals> {
    const { api, drive, session, toast } = this.runtime;
    const { ownerId } = session;
    const { spaceId } = this;
    const newPathOf = (path: string) => joinFsPath(target.path, splitFsPath(path).entryName);
    const endExpecting = await this.expect(containerId, paths, target);
    let renamedCount = 0;
    const carry = async () => {
      const answer = await new DriveApi(api).driveCrossContainerOp(spaceId, operation, {
        sourceContainerId: containerId,
        targetContainerId: target.containerId,
        moves: paths.map((path) => [path, newPathOf(path)]),
      });
      renamedCount = answer.renamedCount ?? 0;
      return new Map(answer.refused);
    };
    const refusals = await this.queues.transfer(operation, containerId, paths, () =>
      refusingAll(paths, () => this.turns.take(paths, carry)),
    );
    endExpecting();
    if (session.ownerId !== ownerId) return new Map();
    if (renamedCount > 0) toast.info(renamedText(renamedCount), readingMs);
    for (const path of operation === "move" ? paths : []) {
      if (refusals.has(path)) continue;
      const to = { containerId: target.containerId, path: newPathOf(path) };
      followMovedFile(this.runtime, { from: { containerId, path }, to });
    }
    const { fs } = drive.cache;
    const refused = [...refusals.keys()].map((path) => splitFsPath(path).entryName);
    const noteInCache = async () => {
      if (refused.length > 0) await fs.deleteEntries(target.containerId, target.path, refused);
      for (const dirPath of new Set(paths.map((path) => splitFsPath(path).dirPath))) {
        await fs.invalidateDirectory(containerId, dirPath);
      }
      await fs.invalidateDirectory(target.containerId, target.path);
    };
    // When the service ends a session, the cache closes with it, and its user still has to read of what was refused.
    await noteInCache().catch(() => {});
    return refusals;
  }

  /** Puts them into the trash, from which one "Undo" brings all of them back. */
  async delete(rows: readonly DriveFlatRow[]): Promise<void> {
    const { api, drive, toast } = this.runtime;
    const { spaceId } = this;
    const { fs } = drive.cache;
    const going = outermost(rows);
    const files = going.map(listedFileOf);
    const openAgain = this.tree.rememberOpen(going.map(({ key }) => key));
    await this.inFolders(files, (containerId, dirPath, entries) =>
      fs.deleteEntries(
        containerId,
        dirPath,
        entries.map(({ name }) => name),
      ),
    );
    const trashed: TrashedPlace[] = [];
    const refused: ListedFile[] = [];
    const reasons = new Set<string>();
    const deletions = [...grouped(files, ({ containerId }) => containerId)].map(
      async ([containerId, ofContainer]) => {
        const paths = ofContainer.map(({ path }) => path);
        const putAway = async () => {
          const answer = await new DriveApi(api).driveDeleteFsEntries(spaceId, containerId, paths);
          trashed.push(...answer.trashed);
          return answer.refused;
        };
        const refusals = await this.queues.run(containerId, paths, () =>
          refusingAll(paths, putAway),
        );
        refused.push(...ofContainer.filter(({ path }) => refusals.has(path)));
        for (const reason of refusals.values()) reasons.add(reason);
      },
    );
    await Promise.all(deletions);
    await this.inFolders(refused, async (containerId, dirPath, entries) => {
      await fs.addEntries(containerId, dirPath, entries);
      await fs.invalidateDirectory(containerId, dirPath);
    });
    const failed = refusalText(refused.length, files.length);
    const offline = reasons.has(computerOffline) && codeText(computerOffline);
    if (refused.length > 0) toast.error(offline ? `${failed}: ${offline}` : failed);
    const [first] = trashed;
    if (!first) return;
    const undo = () => void this.undoDeletion(spaceId, trashed).then(openAgain);
    const inConnected = connectedFolderText(this.runtime, first.containerId, trashed.length);
    if (inConnected) toast.undo(deletionText(trashed), undo, readingMs, inConnected);
    else toast.undo(deletionText(trashed), undo);
  }

  /** Out of the trash, to where they lay. Answers the paths of those that are back. */
  async bringBack<File extends TrashedPlace>(
    spaceId: string,
    files: readonly File[],
  ): Promise<ReadonlyMap<File, string>> {
    const { api, drive } = this.runtime;
    const byContainer = grouped(files, ({ containerId }) => containerId);
    const restorations = [...byContainer].map(async ([containerId, ofContainer]) => {
      const oldPaths = ofContainer.map(({ path }) => path);
      const restore = () => new DriveApi(api).driveRestoreFsEntries(spaceId, ofContainer);
      const paths = await this.queues
        .run(containerId, oldPaths, restore)
        .catch(() => new Map<File, string>());
      for (const dirPath of new Set([...paths.values()].map((path) => splitFsPath(path).dirPath))) {
        // They are back, also when the page can't note that any more.
        await drive.cache.fs.invalidateDirectory(containerId, dirPath).catch(() => {});
      }
      return [...paths];
    });
    return new Map((await Promise.all(restorations)).flat());
  }

  private async expect(
    containerId: string,
    paths: readonly string[],
    target: FsPlace,
  ): Promise<() => void> {
    const { fs } = this.runtime.drive.cache;
    const places: FsPlace[] = [];
    const ends: (() => void)[] = [];
    for (const path of paths) {
      const { dirPath, entryName } = splitFsPath(path);
      const siblings = await fs.readCachedEntries(containerId, dirPath);
      const entry = siblings?.find(({ name }) => name === entryName);
      if (!entry) continue;
      const place = { containerId: target.containerId, path: joinFsPath(target.path, entryName) };
      places.push(place);
      runInAction(() => this.arriving.add(place));
      ends.push(await fs.expect(target.containerId, target.path, entry));
    }
    return () => {
      for (const end of ends) end();
      runInAction(() => {
        for (const place of places) this.arriving.delete(place);
      });
    };
  }

  private async undoDeletion(spaceId: string, files: readonly TrashedPlace[]): Promise<void> {
    const restored = await this.bringBack(spaceId, files);
    const left = files.filter((file) => !restored.has(file));
    if (left.length === 0) return;
    this.runtime.toast.undo(t`Undo failed`, () => void this.undoDeletion(spaceId, left));
  }

  private async inFolders(
    files: readonly ListedFile[],
    change: (containerId: string, dirPath: string, entries: FsEntry[]) => Promise<void>,
  ): Promise<void> {
    for (const ofFolder of grouped(files, keyOfFolder).values()) {
      const [{ containerId, dirPath }] = ofFolder as [ListedFile];
      const entries = ofFolder.map(({ entry }) => entry);
      await change(containerId, dirPath, entries);
    }
  }

  private get spaceId(): string {
    return this.runtime.space.currentSpaceId ?? "";
  }
}

/** When the request fails, it has failed for all that it names. */
async function refusingAll(
  names: Iterable<string>,
  send: () => Promise<Refusals>,
): Promise<Refusals> {
  try {
    return await send();
  } catch (error) {
    const reason = codeOf(error) || failureText(error);
    return new Map(Array.from(names, (name) => [name, reason]));
  }
}

/** What lies in another one of them goes with that. */
export function outermost(rows: readonly DriveFlatRow[]): DriveFlatRow[] {
  const keys = new Set(rows.map(({ key }) => key));
  return rows.filter(({ key }) => {
    const place = parseFsNodeKey(key);
    if (!place) return false;
    let { dirPath } = splitFsPath(place.path);
    while (dirPath && !keys.has(fsNodeKey(place.containerId, dirPath))) {
      dirPath = splitFsPath(dirPath).dirPath;
    }
    return !dirPath;
  });
}

function listedFileOf({ key, node }: DriveFlatRow): ListedFile {
  const { containerId = "", path = "" } = parseFsNodeKey(key) ?? {};
  const type = node.type === "folder" ? "dir" : "file";
  const entry: FsEntry = { name: node.name, type, size: node.item.size ?? undefined };
  return { containerId, path, dirPath: splitFsPath(path).dirPath, entry };
}

function keyOfFolder({ containerId, dirPath }: ListedFile): string {
  return fsNodeKey(containerId, dirPath);
}

function refusalText(count: number, askedCount: number): string {
  if (askedCount === 1) return t`Delete failed`;
  return plural(count, { one: "# delete failed", other: "# deletes failed" });
}

function renamedText(count: number): string {
  return plural(count, {
    one: "# name was changed, since that disk can't have it",
    other: "# names were changed, since that disk can't have them",
  });
}

function deletionText(deleted: readonly TrashedPlace[]): string {
  const [first] = deleted;
  if (deleted.length === 1 && first) {
    return t`Moved "${{ name: lastPathSegment(first.path) }}" to trash`;
  }
  return plural(deleted.length, {
    one: "Moved # item to trash",
    other: "Moved # items to trash",
  });
}
