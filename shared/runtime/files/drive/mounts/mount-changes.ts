import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { openWorkText } from "../../git/open-work.ts";
import type { DriveItem } from "../drive-items.ts";
import { connectFolder } from "./connect-folder.ts";

/** What becomes of folders of computers that are connected to the drive. Nothing here fails: a toast tells. */
export class MountChanges {
  constructor(private readonly runtime: AppRuntime) {}

  /** The folder itself stays as it is. */
  async disconnect(item: DriveItem): Promise<void> {
    const { id, name } = item;
    const { db, drive, toast } = this.runtime;
    const isWanted = await this.runtime.confirm({
      title: t`Disconnect ${{ name: name || t`this folder` }}?`,
      description: item.repoUrl
        ? this.disconnectText(item)
        : t`This will remove the connected folder from your drive. Files on your computer will not be deleted.`,
      confirmLabel: t`Disconnect`,
      danger: true,
    });
    if (!isWanted) return;
    try {
      await db.delete("drive_items", "id = ?", [id]);
      await this.runtime.clearLocalMount(id);
      await drive.cache.eviction.evictContainer(id);
    } catch (error) {
      toast.error(failureText(error));
    }
  }

  private disconnectText(item: DriveItem): string {
    const list = openWorkText(this.runtime, item);
    const what = t`Its folder stays on its computer, and what is in the trash goes back into it. Connect the same address again to go on there.`;
    return list ? `${t`There is open work: ${list}.`} ${what}` : what;
  }

  /** The user chooses a folder of this device, which is in the drive from then on. */
  async connectChosen(): Promise<void> {
    const path = await this.runtime.chooseLocalFolder();
    if (path) await this.connect(path);
  }

  async connect(path: string): Promise<void> {
    try {
      await connectFolder(this.runtime, path);
    } catch (error) {
      this.runtime.toast.error(failureText(error));
    }
  }

  /** Whether the folder lies on this device, which can look into it. */
  canResync({ computerId, mountPath }: DriveItem): boolean {
    const { deviceComputerId, fs } = this.runtime.computer;
    return Boolean(fs && mountPath) && computerId === deviceComputerId;
  }

  /** Where the files of an item lie on this device; null when they don't. */
  localPathOf(item: DriveItem): string | null {
    const { deviceComputerId, fs } = this.runtime.computer;
    if (!fs || !deviceComputerId) return null;
    if (item.checkoutComputerId === deviceComputerId) return item.checkoutPath || null;
    return item.computerId === deviceComputerId ? item.mountPath || null : null;
  }

  /** Tells the service what lies in the folder now. Whoever shows it lists it anew. */
  async resync({ id, mountPath }: DriveItem): Promise<void> {
    const { api, computer, space, toast } = this.runtime;
    if (!space.currentSpaceId || !mountPath || !computer.fs) return;
    try {
      const listed = await computer.fs.listDirectory(mountPath);
      const entries = Array.isArray(listed) ? listed : listed.entries;
      const files = entries.map(({ name, isDir, size }) => ({ path: name, isDir, size }));
      await new DriveApi(api).driveIndexMount(space.currentSpaceId, id, files);
    } catch (error) {
      toast.error(failureText(error));
    }
  }

  /** The service is to fetch a repository once more. */
  async retryClone({ id }: DriveItem): Promise<void> {
    const { api, space, toast } = this.runtime;
    if (!space.currentSpaceId) return;
    try {
      await new DriveApi(api).driveRetryClone(space.currentSpaceId, id);
    } catch (error) {
      toast.error(failureText(error));
    }
  }
}
