import { readFile, stat } from "node:fs/promises";
import { posix } from "node:path";
import { Readable } from "node:stream";
import { contentHash } from "#shared/device/content-hash.ts";
import { maxIgnoreBytes, turnsBy } from "#shared/device/own-files.ts";
import { type FsEntry, type FsEntryType, fsCursorOf, newsTimeOf } from "#shared/sync/fs-entry.ts";
import {
  type ComputerEntry,
  type ComputerMethods,
  lacksMethod,
} from "#shared/types/computer-line.ts";
import {
  computerOffline,
  directoryNotFound,
  fileNotFound,
  folderIsGoneText,
  nameRefusedText,
  nameTakenText,
} from "#shared/types/failure-codes.ts";
import {
  type ListedPage,
  maxPageSize,
  type NamedEntry,
  readTree,
} from "../files/directory-listing.ts";
import { namesInPath } from "../files/disk-paths.ts";
import type { Bytes } from "../files/file-place.ts";
import { mimeTypeOf, type OpenFile, sampleLength } from "../files/open-file.ts";
import { Refusal } from "../refusal.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";
import type { CallOptions, ComputerLine } from "./computer-line.ts";
import type { ConnectedComputers } from "./connected-computers.ts";
import type { FolderNews } from "./folder-news.ts";
import { computerOf } from "./refusals.ts";

/** A folder of a device that is mounted into the drive of a space. */
export interface DeviceFolder {
  containerId: string;
  spaceId: string;
  computerId: string;
  /** Where it lies on the device. */
  root: string;
}

/** What is read as a whole is also recorded, or goes to a model. */
export const maxReadBytes = 100 * 2 ** 20;

const isTooOld = "The program on that computer has to be updated first.";

/** How computers say what clients of the service know as a 404. */
const notFound = [fileNotFound, directoryNotFound, folderIsGoneText];

/** Reads and writes folders of devices, by way of the programs there. */
export class DeviceFolders {
  constructor(
    private readonly rows: SyncedRows,
    private readonly connected: ConnectedComputers,
    private readonly news: FolderNews,
  ) {}

  /** Null for a container whose files the service has itself. */
  find(spaceId: string, containerId: string): DeviceFolder | null {
    const item = this.rows.read("drive_items", containerId);
    if (item?.type !== "mount" || !item.mount_path || item.space_id !== spaceId) return null;
    const [computerId, root] = [String(item.computer_id), item.mount_path];
    return { containerId, spaceId, computerId, root };
  }

  async list(
    folder: DeviceFolder,
    path: string,
    { limit = maxPageSize, after }: { limit?: number; after?: NamedEntry } = {},
  ): Promise<ListedPage & { branch: string }> {
    const line = this.reach(folder);
    await this.news.follow(line, folder);
    const dirPath = placeIn(folder, path);
    const answer = await askComputer(line, "fs.list", {
      dirPath,
      limit: Math.min(limit, maxPageSize),
      ...(after && { cursor: fsCursorOf(after) }),
    });
    const page = Array.isArray(answer) ? { entries: answer, hasMore: false, cursor: null } : answer;
    return { ...page, entries: page.entries.map(toFsEntry), branch: "" };
  }

  async listTree(
    folder: DeviceFolder,
    path: string,
    size: { minDepth: number; budget: number },
  ): Promise<{ listings: Record<string, ListedPage>; branch: string }> {
    const turnOf = turnsBy(await this.ignoreText(folder));
    const listings = await readTree(path, size, turnOf, async (below) => {
      const { branch: _, ...page } = await this.list(folder, below);
      return page;
    });
    return { branch: "", listings };
  }

  private async ignoreText(folder: DeviceFolder): Promise<string | null> {
    const stats = await this.stat(folder, ".gitignore").catch(() => null);
    if (!stats?.isFile || stats.size > maxIgnoreBytes) return null;
    const content = await this.read(folder, ".gitignore", stats).catch(() => null);
    return content && Buffer.from(content).toString();
  }

  async open(folder: DeviceFolder, path: string): Promise<OpenFile> {
    const line = this.reach(folder);
    await this.news.follow(line, folder);
    const filePath = placeIn(folder, path);
    const { isFile, size } = await askComputer(line, "fs.stat", { filePath }).catch(
      async (error) => {
        // On a disk that is not plugged in, the file may well be there.
        await askComputer(line, "fs.list", { dirPath: folder.root, limit: 1 });
        throw error;
      },
    );
    if (!isFile) throw new Refusal(404, fileNotFound);
    const stream = (start: number, end: number) =>
      Readable.from(line.streamBytes("fs.read", { filePath, offset: start, length: end - start }));
    const read = async (start: number, end: number) =>
      Buffer.concat(await stream(start, end).toArray());
    const mimeType = await mimeTypeOf(path, () => read(0, sampleLength));
    return { mimeType, size, read, stream, close: async () => {} };
  }

  /** The device looks for the text: thousands of files would take long to come here. */
  search(
    folder: DeviceFolder,
    search: { query: string; limit: number },
    signal: AbortSignal,
  ): Promise<ComputerMethods["fs.search"]["result"]> {
    const params = { dirPath: folder.root, ...search };
    return askComputer(this.reach(folder), "fs.search", params, { signal });
  }

  /** Where a path leads by way of any links. Refuses one that leads out of the folder. */
  async follow(folder: DeviceFolder, path: string): Promise<string> {
    const asked = { rootPath: folder.root, path };
    const { path: found } = await askComputer(this.reach(folder), "fs.follow", asked);
    if (found === null) throw new Refusal(404, `There is no place for "${path}".`);
    return found;
  }

  /** Null where nothing lies. */
  async stat(
    folder: DeviceFolder,
    path: string,
  ): Promise<ComputerMethods["fs.stat"]["result"] | null> {
    const asked = askComputer(this.reach(folder), "fs.stat", { filePath: placeIn(folder, path) });
    return asked.catch((error) => {
      if (error instanceof Refusal && error.status === 404) return null;
      throw error;
    });
  }

  /** A whole file; null where nothing lies. Asks for its `stats` unless they are known. */
  async read(
    folder: DeviceFolder,
    path: string,
    known?: ComputerMethods["fs.stat"]["result"],
  ): Promise<Bytes | null> {
    const stats = known ?? (await this.stat(folder, path));
    if (!stats) return null;
    if (!stats.isFile) throw new Refusal(409, `"${path}" is a folder.`);
    if (stats.size > maxReadBytes) throw new Refusal(413, `"${path}" is too large.`);
    const filePath = placeIn(folder, path);
    const { data } = await askComputer(this.reach(folder), "fs.read", { filePath });
    return Buffer.from(data, "base64");
  }

  /**
   * Answers false when `replaces` is given and is not the `contentHash` of what the file has by now, and leaves it alone
   * then.
   */
  async write(
    folder: DeviceFolder,
    path: string,
    content: Bytes,
    replaces?: string | null,
    isRunnable?: boolean,
  ): Promise<boolean> {
    const data = Buffer.from(content).toString("base64");
    const asked = { filePath: placeIn(folder, path), data, replaces, isRunnable };
    return (await askComputer(this.reach(folder), "fs.write", asked)).success;
  }

  /** Makes an empty file or a folder. */
  async create(folder: DeviceFolder, path: string, type: FsEntryType): Promise<void> {
    const to = { rootPath: folder.root, path };
    await askComputer(this.reach(folder), "fs.create", { to, type });
  }

  /** Makes a folder with those above it but `within`, which has to be there. */
  async ensureFolder(folder: DeviceFolder, path: string, within: string): Promise<void> {
    const to = { rootPath: folder.root, path };
    await askComputer(this.reach(folder), "fs.create", { to, type: "dir", within });
  }

  async requireFolder(folder: DeviceFolder, path: string): Promise<void> {
    const found = await this.stat(folder, path);
    if (!found?.isDirectory) throw new Refusal(404, folderIsGoneText);
  }

  /** Puts a file that fits into one message where nothing lies yet, with the folders above it but `within`. */
  async putInPlace(folder: DeviceFolder, path: string, file: string, within = ""): Promise<void> {
    await this.requireFolder(folder, within);
    const { success } = await askComputer(this.reach(folder), "fs.write", {
      filePath: placeIn(folder, path),
      data: await readFile(file, "base64"),
      replaces: contentHash(null),
      modifiedAt: (await stat(file)).mtimeMs,
    });
    if (!success) throw new Refusal(409, nameTakenText);
  }

  /** Deletes the folders above a path that have nothing in them any more. */
  async removeEmptyAbove(folder: DeviceFolder, path: string): Promise<void> {
    const cmd =
      'cd -- "$ROOT" && while [ "$AT" != . ] && rmdir -- "$AT"; do AT=$(dirname -- "$AT"); done';
    const env = { ROOT: folder.root, AT: posix.dirname(path) };
    await askComputer(this.reach(folder), "process.exec", { cmd, env });
  }

  /** Refuses a device that is offline. */
  reach({ spaceId, computerId }: DeviceFolder): ComputerLine {
    // The device may also have left the space.
    const isThere = computerOf({ rows: this.rows }, spaceId, computerId) !== null;
    const line = isThere && this.connected.find(computerId);
    if (!line) throw new Refusal(503, computerOffline);
    return line;
  }
}

/** Calls a method of a computer whose program may be older than the service. */
export async function askComputer<Name extends keyof ComputerMethods>(
  line: ComputerLine,
  method: Name,
  params: ComputerMethods[Name]["params"],
  options?: CallOptions,
): Promise<ComputerMethods[Name]["result"]> {
  try {
    return await line.call(method, params, options);
  } catch (error) {
    const { message } = error as Error;
    if (message === lacksMethod(method)) throw new Refusal(422, isTooOld);
    if (message === nameTakenText) throw new Refusal(409, message);
    if (message === nameRefusedText) throw new Refusal(400, message);
    throw notFound.includes(message) ? new Refusal(404, message) : error;
  }
}

function placeIn({ root }: DeviceFolder, path: string): string {
  const names = namesInPath(path);
  if (!names) throw new Refusal(400, `"${path}" is no path of a file.`);
  return posix.join(root, ...names);
}

function toFsEntry({ name, isDir, size, ...times }: ComputerEntry): FsEntry {
  return { name, type: isDir ? "dir" : "file", size, modifiedAt: newsTimeOf(times) };
}
