import type { DeviceCopies, DeviceEntry } from "../computers/device-copies.ts";
import type { DeviceFolders } from "../computers/device-folders.ts";
import type { DeviceTrash } from "../computers/device-trash.ts";
import { Refusal } from "../refusal.ts";
import type { ContainerEntries, EntryAddress } from "./container-entries.ts";

const leftBehind = "It was copied, but the original could not be removed.";

/**
 * Copies and moves files and folders between containers of a space, or within one, wherever these lie. What arrives
 * appears once it is whole, and a move removes its source after that.
 */
export class EntryTransfers {
  constructor(
    private readonly entries: ContainerEntries,
    private readonly folders: DeviceFolders,
    private readonly copies: DeviceCopies,
    private readonly trash: DeviceTrash,
  ) {}

  async copy(from: EntryAddress, to: EntryAddress): Promise<void> {
    const [source, target] = [this.onDevice(from), this.onDevice(to)];
    if (source || target) await this.carry(from, to);
    else await this.entries.copy(from, to);
  }

  async move(from: EntryAddress, to: EntryAddress): Promise<void> {
    const [source, target] = [this.onDevice(from), this.onDevice(to)];
    if (!source && !target) return this.entries.move(from, to);
    if (source && target && (await this.moveOnDevice(source, target))) {
      return this.entries.noteMove(from, to);
    }
    const state = await this.carry(from, to);
    // Who has it open goes along before it is gone.
    this.entries.noteMove(from, to);
    try {
      if (source) await this.trash.removeCopied(source.folder, source.path, state);
      else await this.entries.removeCopied(from, state);
    } catch (error) {
      const isUnsure = !(error instanceof Refusal) || error.status >= 500;
      if (isUnsure) throw new Refusal(503, leftBehind);
      this.entries.noteMove(to, from);
      // By now somebody may have written there.
      if (target) await this.trash.deleteOne(target.folder, target.path);
      else this.entries.delete(to);
      throw error;
    }
  }

  /** Answers the state that the source had. */
  private carry(from: EntryAddress, to: EntryAddress): Promise<string> {
    const [source, target] = [this.onDevice(from), this.onDevice(to)];
    if (source && target && isSameDevice(source, target)) return this.copies.copy(source, target);
    const tree = source ? this.copies.read(source) : this.entries.pack(from);
    return target ? this.copies.receive(target, tree) : this.entries.receive(to, tree);
  }

  /** Answers false where that takes a copy. */
  private async moveOnDevice(source: DeviceEntry, target: DeviceEntry): Promise<boolean> {
    if (!isSameDevice(source, target)) return false;
    if (source.folder.containerId !== target.folder.containerId) {
      return this.copies.move(source, target);
    }
    await this.folders.move(source.folder, source.path, target.path);
    return true;
  }

  /** Null where the files are the service's own. */
  private onDevice({ spaceId, containerId, path }: EntryAddress): DeviceEntry | null {
    const folder = this.folders.find(spaceId, containerId);
    return folder && { folder, path };
  }
}

function isSameDevice(source: DeviceEntry, target: DeviceEntry): boolean {
  return source.folder.computerId === target.folder.computerId;
}
