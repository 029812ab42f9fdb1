import type { Disposer } from "../../ground/stores/disposers.ts";

export interface DeviceEntry {
  name: string;
  isDir: boolean;
  size: number;
}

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
  ): Promise<DeviceEntry[] | { entries: DeviceEntry[]; hasMore: boolean; cursor: string | null }>;
  readFile(path: string): Promise<Blob>;
  watch(watchId: string, rootPath: string, excludes: readonly string[]): Promise<unknown>;
  unwatch(watchId: string): Promise<unknown>;
  onChanged(listener: (change: DeviceFileChange) => void): Disposer;
}
