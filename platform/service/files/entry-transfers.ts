import type { CopyStates } from "#shared/device/packed-tree.ts";
import type { DeviceCopies, DeviceEntry } from "../computers/device-copies.ts";
import type { DeviceFolders } from "../computers/device-folders.ts";
import type { DeviceTrash } from "../computers/device-trash.ts";
import { Refusal } from "../refusal.ts";
import type { ContainerEntries, EntryAddress } from "./container-entries.ts";

const leftBehind = "It was copied, but the original could not be removed.";

/**
 * Copies and moves files and folders between containers of a space, or within one, wherever these lie. What arrives
 * appears once it is whole, and a move removes its source after that. Both answer how many names the disk of the target
 * could not have: there these are others.
 */
export class EntryTransfers {
  constructor(
    private readonly entries: ContainerEntries,
    private readonly folders: DeviceFolders,
    private readonly copies: DeviceCopies,
    private readonly trash: DeviceTrash,
  ) {}

  async copy(from: EntryAddress, to: EntryAddress): Promise<number> {
    const isOnDevice = this.onDevice(from) || this.onDevice(to);
    if (isOnDevice) return (await this.carry(from, to, false)).renamedCount ?? 0;
    await this.entries.copy(from, to);
    return 0;
  }

  async move(from: EntryAddress, to: EntryAddress): Promise<number> {
    const [source, target] = [this.onDevice(from), this.onDevice(to)];
    if (!source && !target) {
      this.entries.move(from, to);
      return 0;
    }
    const isOnOneDevice = source && target && isSameDevice(source, target);
    if (isOnOneDevice && (await this.copies.move(source, target))) {
      this.entries.noteMove(from, to);
      return 0;
    }
    const states = await this.carry(from, to, true);
    // Who has it open goes along before it is gone.
    this.entries.noteMove(from, to);
    try {
      await this.removeCopied(from, states.source);
      return states.renamedCount ?? 0;
    } catch (error) {
      // Else the copy may be all that is left, as when a disk was pulled out.
      const isThere = error instanceof Refusal && error.status === 409;
      if (!isThere) throw new Refusal(503, leftBehind);
      this.entries.noteMove(to, from);
      await this.takeBack(to, states.copy);
      throw error;
    }
  }

  /** Deletes for good what lies at one end of a copy, unless it no longer has the state that it had then. */
  private async removeCopied(address: EntryAddress, state: string) {
    const entry = this.onDevice(address);
    if (entry) await this.trash.removeCopied(entry.folder, entry.path, state);
    else await this.entries.removeCopied(address, state);
  }

  private async takeBack(address: EntryAddress, state: string | undefined) {
    try {
      if (state !== undefined) return await this.removeCopied(address, state);
    } catch {
      // By now somebody has written there, who finds it in the trash.
    }
    const entry = this.onDevice(address);
    if (entry) await this.trash.deleteOne(entry.folder, entry.path);
    else this.entries.delete(address);
  }

  private carry(from: EntryAddress, to: EntryAddress, isMove: boolean): Promise<CopyStates> {
    const [source, target] = [this.onDevice(from), this.onDevice(to)];
    if (source && target && isSameDevice(source, target)) {
      return this.copies.copy(source, target, isMove);
    }
    const tree = source ? this.copies.read(source, isMove) : this.entries.pack(from, isMove);
    return target ? this.copies.receive(target, tree) : this.entries.receive(to, tree);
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
