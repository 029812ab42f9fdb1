import { posix } from "node:path";
import { closedFolders } from "#shared/device/own-files.ts";
import { type FsEntry, newsTimeOf } from "#shared/sync/fs-entry.ts";
import type { ComputerMethods } from "#shared/types/computer-line.ts";
import type { FileContentChange, FsChanges } from "#shared/types/realtime.ts";
import type { TimerClock } from "../contract.ts";
import { parentOf } from "../files/folder-watches.ts";
import type { Broadcasts } from "../realtime/broadcasts.ts";
import type { ComputerLine } from "./computer-line.ts";
import type { ConnectedComputers } from "./connected-computers.ts";
import type { DeviceFolder } from "./device-folders.ts";

/** What changes within this time is told at once. */
const burstMs = 300;

/** Beyond so many changes in one burst, clients had better list again. */
const maxToldChanges = 500;

/** Tells spaces what changes in the folders of devices that their members look at. */
export class FolderNews {
  /** By containers: the connection that tells of each. */
  private readonly followed = new Map<string, { line: ComputerLine; folder: DeviceFolder }>();

  constructor(
    connected: ConnectedComputers,
    private readonly broadcasts: Broadcasts,
    private readonly clock: TimerClock,
  ) {
    connected.onConnect(({ computerId }) => this.distrust(computerId));
  }

  /** From now on, as long as the device is connected. Without it the files can still be read. */
  async follow(line: ComputerLine, folder: DeviceFolder): Promise<void> {
    const { containerId, root } = folder;
    if (this.followed.get(containerId)?.line === line) return;
    this.followed.set(containerId, { line, folder });
    const changed = new Set<string>();
    line.onFileChange(containerId, ({ path }) => {
      if (changed.size === 0) {
        this.clock.after(burstMs, () => {
          const paths = [...changed];
          changed.clear();
          void this.tell(line, folder, paths);
        });
      }
      changed.add(posix.relative(root, path));
    });
    await line
      .call("fs.watchRoot", { watchId: containerId, rootPath: root, excludes: closedFolders })
      .catch(() => this.followed.delete(containerId));
  }

  /** While a device was away, nobody told what changed there. */
  private distrust(deviceId: string) {
    for (const [containerId, { folder }] of this.followed) {
      if (folder.computerId !== deviceId) continue;
      this.followed.delete(containerId);
      this.broadcasts.push(folder.spaceId, "fs:invalidate", { containerId });
    }
  }

  private async tell(line: ComputerLine, folder: DeviceFolder, paths: string[]) {
    const { containerId, spaceId } = folder;
    if (!this.broadcasts.isHeardIn(spaceId)) return;
    if (paths.length > maxToldChanges || paths.includes("")) {
      this.broadcasts.push(spaceId, "fs:invalidate", { containerId });
      return;
    }
    const found = await Promise.all(
      paths.map(async (path) => ({ path, entry: await entryAt(line, folder, path) })),
    );
    for (const path of new Set(paths.map(parentOf))) {
      const here = found.filter((changed) => parentOf(changed.path) === path);
      const added = here.flatMap(({ entry }) => entry ?? []);
      const deleted = here.filter(({ entry }) => !entry).map((gone) => posix.basename(gone.path));
      const changes: FsChanges = { containerId, path, branch: "", added, deleted };
      this.broadcasts.push(spaceId, "fs:changes", changes);
    }
    for (const { path, entry } of found) {
      const change: FileContentChange = { containerId, path };
      if (entry?.type !== "dir") this.broadcasts.push(spaceId, "file:content-changed", change);
    }
  }
}

async function entryAt(
  line: ComputerLine,
  { root }: DeviceFolder,
  path: string,
): Promise<FsEntry | null> {
  const asked = line.call("fs.stat", { filePath: posix.join(root, path) }).catch(() => null);
  const stats = (await asked) as ComputerMethods["fs.stat"]["result"] | null;
  if (!stats?.isFile && !stats?.isDirectory) return null;
  return {
    name: posix.basename(path),
    type: stats.isDirectory ? "dir" : "file",
    size: stats.isDirectory ? 0 : stats.size,
    modifiedAt: newsTimeOf(stats),
  };
}
