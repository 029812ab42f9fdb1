import { stat } from "node:fs/promises";
import { type CopyStates, packTree } from "#shared/device/packed-tree.ts";
import type { ComputerMethods, PathInFolder } from "#shared/types/computer-line.ts";
import { Refusal } from "../refusal.ts";
import type { CallOptions, ComputerLine } from "./computer-line.ts";
import { askComputer, type DeviceFolder, type DeviceFolders } from "./device-folders.ts";
import type { DeviceTrash } from "./device-trash.ts";

/** On a slow line one message of more bytes takes too long to be answered in time. */
const quickBytes = 2 ** 20;

/** No computer takes more in one message. */
const maxSentBytes = 200 * 2 ** 20;

/** So many pieces are on their way to a device at once. */
const maxPiecesAhead = 8;

/** Where a copy takes long, a computer that is lost is noticed long before. */
const patient: CallOptions = { timeoutMs: 3_600_000 };

/** Of something in a folder of a device. */
export interface DeviceEntry {
  folder: DeviceFolder;
  path: string;
}

/** Copies files, and folders with all below them, out of folders of devices and into them, as packed trees. */
export class DeviceCopies {
  constructor(
    private readonly folders: DeviceFolders,
    private readonly trash: DeviceTrash,
  ) {}

  /** For a move it fails at once where something would be left out. */
  async *read(entry: DeviceEntry, isMove: boolean): AsyncGenerator<Buffer> {
    const line = this.folders.reach(entry.folder);
    const asked: ComputerMethods["fs.pack"]["params"] = { ...placeOf(entry), isMove };
    for await (const piece of line.stream("fs.pack", asked, patient)) {
      yield Buffer.from(piece.toString("latin1"), "base64");
    }
  }

  /**
   * Puts a packed tree where nothing lies yet, with the folders above it but `within`. It appears once it is whole.
   */
  receive(entry: DeviceEntry, tree: AsyncIterable<Buffer>, within?: string): Promise<CopyStates> {
    const to = placeOf(entry);
    return this.arrive(entry, within, async (line, id) => {
      let number = 0;
      const send = (data: string, isLast: boolean) =>
        askComputer(line, "fs.unpack", { id, to, number: number++, data, isLast }, patient);
      const sent: Promise<unknown>[] = [];
      for await (const bytes of tree) {
        const piece = send(bytes.toString("base64"), false);
        // Whoever waits for it hears of the failure.
        piece.catch(() => {});
        sent.push(piece);
        // The first one tells whether the device takes any.
        if (number === 1 || sent.length >= maxPiecesAhead) await sent.shift();
      }
      await Promise.all(sent);
      return send("", true);
    });
  }

  /** Puts a file that has come in where nothing lies yet, with the folders above it but `within`. */
  async putInPlace(folder: DeviceFolder, path: string, file: string, within = ""): Promise<void> {
    const { size } = await stat(file);
    if (size > quickBytes) {
      // Where the disk is silent, this fails soon, and pieces after an hour: other uploads wait for it.
      await this.folders.requireFolder(folder, within);
      try {
        await this.receive({ folder, path }, packTree(file), within);
        return;
      } catch (error) {
        // Older programs take no pieces, and many disks in a network no folder where these could wait.
        const isRefused = error instanceof Refusal && error.status === 422;
        if (!isRefused || size > maxSentBytes) throw error;
      }
    }
    await this.folders.putInPlace(folder, path, file, within);
  }

  /** Within a device. */
  copy(from: DeviceEntry, to: DeviceEntry, isMove: boolean): Promise<CopyStates> {
    return this.arrive(to, undefined, async (line, id) => {
      const asked = { id, from: { ...placeOf(from), isMove }, to: placeOf(to) };
      return askComputer(line, "fs.copy", asked, patient);
    });
  }

  /** Within a device. Answers false where that takes a copy. */
  async move(from: DeviceEntry, to: DeviceEntry): Promise<boolean> {
    const asked = { from: placeOf(from), to: placeOf(to) };
    return (await askComputer(this.folders.reach(to.folder), "fs.move", asked)).isMoved;
  }

  /** `fill` has the device keep the copy under an id. It answers as `fs.unpack` does in the end. */
  private arrive(
    { folder, path }: DeviceEntry,
    within: string | undefined,
    fill: (line: ComputerLine, id: string) => Promise<ComputerMethods["fs.unpack"]["result"]>,
  ): Promise<CopyStates> {
    const line = this.folders.reach(folder);
    return this.trash.whileKept(folder, path, async (id) => {
      const { state: source, renamedCount } = await fill(line, id);
      const place: ComputerMethods["fs.place"]["params"] = { id, to: placeOf({ folder, path }) };
      // Its disk may take long to have all of it.
      const { state } = await askComputer(line, "fs.place", { ...place, within }, patient);
      return { source: String(source), copy: state, renamedCount };
    });
  }
}

function placeOf({ folder, path }: DeviceEntry): PathInFolder {
  return { rootPath: folder.root, path };
}
