/*
 * Adds to the general update store the installer that follows the desktop shell, and two toasts
 * around an installation. Applying an update first leaves a record in base storage; the next start
 * reads and removes it, and tells of the new version unless the same version is still running. The
 * order in init matters: the callback and the stored notes are in place before the installers
 * begin to listen.
 */
import { APP_VERSION } from "../../../build-settings/build-settings.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import { FullAppInstaller } from "./full-app-installer.ts";
import { updateInstalledToast, updateReadyToast } from "./update-toasts.ts";
import { type ReleaseNotesKind, UpdatesStore } from "./updates-store.ts";

/** Written before an installation, for the first window that starts after it. */
interface PostUpdateInfo {
  version?: string | null;
  releaseNotes?: string | null;
  previousVersion?: string;
}

const postUpdateKey = "post-update-info";

/** Tells of updates of the desktop program: once when one is ready, once when it is installed. */
export class DesktopUpdatesStore extends UpdatesStore {
  readonly desktopFullApp = new FullAppInstaller();

  constructor(private readonly runtime: AppRuntime) {
    super();
    this.registerInstaller(this.desktopFullApp);
  }

  override init() {
    this.setInstalledInfo({ installedVersion: APP_VERSION });
    // An event without a version is passed over, because the version is what keeps the toast from
    // being repeated.
    this.desktopFullApp.setOnDownloaded(({ version }) => version && this.tellDownloaded(version));
    this.tellInstalled();
    super.init();
  }

  override applyUpdate(): Promise<boolean> {
    if (this.activeInstaller === this.desktopFullApp) {
      const { availableVersion: version, releaseNotes } = this.desktopFullApp;
      const info: PostUpdateInfo = { version, releaseNotes, previousVersion: APP_VERSION };
      // Stored before the installation begins, since the relaunch may leave no later moment to
      // write it.
      this.runtime.baseStorage.set(postUpdateKey, JSON.stringify(info));
    }
    return super.applyUpdate();
  }

  private tellDownloaded(version: string) {
    const { baseStorage, toast } = this.runtime;
    const seenKey = `update-seen-${version}`;
    // The key holds the version, so version 2.1 is told of once, even across restarts, and 2.2
    // gets a toast of its own.
    if (baseStorage.get(seenKey)) return;
    baseStorage.set(seenKey, "1");
    // Goes through this store and not straight to the installer, or the record for the next start
    // would not be written.
    const relaunch = () => void this.applyUpdate();
    toast.custom(updateReadyToast({ relaunch, readNotes: this.notesReader("pre") }));
  }

  private tellInstalled() {
    const { baseStorage, toast } = this.runtime;
    const info: PostUpdateInfo = readJson(baseStorage, postUpdateKey) ?? {};
    baseStorage.remove(postUpdateKey);
    const { version, releaseNotes, previousVersion } = info;
    // When the version that ran before starts again, the installation has failed.
    if (previousVersion === APP_VERSION || !(version || releaseNotes)) return;

    // Must come before notesReader, which asks the installer whether it has notes.
    this.desktopFullApp.markIdle({ versionLabel: version, releaseNotes });
    const readNotes = this.notesReader("post");
    toast.custom(updateInstalledToast(releaseNotes ?? "", { readNotes }));
  }

  private notesReader(kind: ReleaseNotesKind) {
    return this.desktopFullApp.hasReleaseNotes ? () => this.openReleaseNotes(kind) : null;
  }
}
