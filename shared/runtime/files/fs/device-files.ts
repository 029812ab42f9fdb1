import type { ComputerEntry } from "../../../types/computer-line.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

export interface DeviceFileChange {
  /** The id of the watch. */
  mountId: string;
  /** The changed entry. */
  dirPath: string;
  type: string;
  parentDirPath?: string;
}

/** Folders of this device, by absolute paths; only its daemon reaches them. */
export interface DeviceFiles {
  /** A plain list is the whole directory. */
  listDirectory(
    path: string,
    options?: { limit?: number; cursor?: string },
  ): Promise<
    ComputerEntry[] | { entries: ComputerEntry[]; hasMore: boolean; cursor: string | null }
  >;
  readFile(path: string): Promise<Blob>;
  watch(watchId: string, rootPath: string, excludes: readonly string[]): Promise<unknown>;
  unwatch(watchId: string): Promise<unknown>;
  onChanged(listener: (change: DeviceFileChange) => void): Disposer;
}
