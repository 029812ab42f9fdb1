import type { ComputerFileChange, ComputerMethods } from "../../../types/computer-line.ts";
import type { DeviceFileChange, DeviceFiles } from "../../files/fs/device-files.ts";
import { Listeners } from "../../ground/stores/listeners.ts";
import type { DaemonLine } from "./daemon-line.ts";

type Answer<Method extends keyof ComputerMethods> = ComputerMethods[Method]["result"];

interface Watch {
  rootPath: string;
  excludes: readonly string[];
}

/** The folders of this device, as its daemon reads them. */
export class DeviceFolders implements DeviceFiles {
  private readonly changes = new Listeners<DeviceFileChange>();
  private readonly watches = new Map<string, Watch>();
  readonly onChanged = this.changes.add;

  constructor(private readonly line: DaemonLine) {}

  listDirectory(dirPath: string, options: { limit?: number; cursor?: string } = {}) {
    return this.line.call<Answer<"fs.list">>("fs.list", { dirPath, ...options });
  }

  async isDirectory(path: string): Promise<{ success: boolean; isDirectory: boolean }> {
    const answer = await this.listDirectory(path).catch(() => null);
    return { success: answer !== null, isDirectory: Array.isArray(answer) };
  }

  readFile(filePath: string): Promise<Blob> {
    return this.line.readFile(filePath);
  }

  async watch(watchId: string, rootPath: string, excludes: readonly string[] = []) {
    const watch = { rootPath, excludes };
    this.watches.set(watchId, watch);
    try {
      await this.line.call("fs.watchRoot", { watchId, ...watch });
    } catch (error) {
      if (this.watches.get(watchId) === watch) this.watches.delete(watchId);
      throw error;
    }
  }

  async unwatch(watchId: string) {
    this.watches.delete(watchId);
    await this.line.call("fs.unwatchRoot", { watchId });
  }

  noteChange(watchId: string, { path, parentDirPath, type }: ComputerFileChange) {
    this.changes.send({ mountId: watchId, dirPath: path, parentDirPath, type });
  }

  /** A daemon that has started anew knows of no watch. Answers whether there was any. */
  async renewWatches(): Promise<boolean> {
    const renewals = [...this.watches].map(([watchId, watch]) =>
      this.line.call("fs.watchRoot", { watchId, ...watch }),
    );
    await Promise.allSettled(renewals);
    return renewals.length > 0;
  }
}
