/*
 * Shows one toast when an update has been downloaded and another at the first start after its
 * installation. `init` connects the installer's callback to `tellDownloaded` and then lets
 * `tellInstalled` look for a note from the run before. That note lies in base storage:
 * `applyUpdate` writes it before the base class takes over, and `tellInstalled` removes it as soon
 * as it is read.
 */
import { t } from "@lingui/core/macro";
import { APP_VERSION } from "../../settings/build-settings.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { ToastAction } from "../notices/toast-store.ts";
import { readJson } from "../storage/read-json.ts";
import { FullAppInstaller } from "./full-app-installer.ts";
import { releaseNotesHeadline } from "./release-notes.ts";
import { type ReleaseNotesKind, UpdatesStore } from "./updates-store.ts";

/** Written before an installation, for the first window that starts after it. */
interface PostUpdateInfo {
  version?: string | null;
  releaseNotes?: string | null;
  previousVersion?: string;
}

const postUpdateKey = "post-update-info";
const postUpdateToastMs = 15_000;

/** Tells of updates of the desktop program: once when one is ready, once when it is installed. */
export class DesktopUpdatesStore extends UpdatesStore {
  readonly desktopFullApp = new FullAppInstaller();

  constructor(private readonly runtime: AppRuntime) {
    super();
    this.registerInstaller(this.desktopFullApp);
  }

  override init() {
    this.setInstalledInfo({ installedVersion: APP_VERSION });
    // A download without a version is passed over, since the key that marks it as seen is built
    // from the version.
    this.desktopFullApp.setOnDownloaded(({ version }) => version && this.tellDownloaded(version));
    this.tellInstalled();
    super.init();
  }

  override applyUpdate(): Promise<boolean> {
    // Only an installation by this installer leaves a note. It has to be stored before
    // `super.applyUpdate`, for the next start to find.
    if (this.activeInstaller === this.desktopFullApp) {
      const { availableVersion: version, releaseNotes } = this.desktopFullApp;
      const info: PostUpdateInfo = { version, releaseNotes, previousVersion: APP_VERSION };
      this.runtime.baseStorage.set(postUpdateKey, JSON.stringify(info));
    }
    return super.applyUpdate();
  }

  private tellDownloaded(version: string) {
    const { baseStorage, toast } = this.runtime;
    // The key holds the version, so each version is announced once, even over several starts, and
    // a newer one is announced again.
    const seenKey = `update-seen-${version}`;
    if (baseStorage.get(seenKey)) return;
    baseStorage.set(seenKey, "1");
    const title = t`New update available`;
    const relaunch = () => void this.applyUpdate();
    toast.custom({
      title,
      message: title,
      description: t`Relaunch to apply the latest version.`,
      duration: 0,
      actions: [
        ...this.whatsNew("pre"),
        { id: "relaunch", label: t`Relaunch`, primary: true, onClick: relaunch },
      ],
    });
  }

  private tellInstalled() {
    const { baseStorage, toast } = this.runtime;
    const info: PostUpdateInfo = readJson(baseStorage, postUpdateKey) ?? {};
    baseStorage.remove(postUpdateKey);
    // A note with `previousVersion` 1.4.0 shows nothing when 1.4.0 starts again, but does when
    // 1.5.0 starts. Without a note all three are undefined, and the method returns as well.
    const { version, releaseNotes, previousVersion } = info;
    // When the version that ran before starts again, the installation has failed.
    if (previousVersion === APP_VERSION || !(version || releaseNotes)) return;

    // Has to come before `whatsNew`, which asks this same installer whether there are release
    // notes.
    this.desktopFullApp.markIdle({ versionLabel: version, releaseNotes });
    const headline = releaseNotesHeadline(releaseNotes ?? "");
    const title = headline?.title || t`Tovane has been updated`;
    toast.custom({
      title,
      message: title,
      description: headline
        ? headline.subtitle || t`See what changed in this update.`
        : t`You're now running the latest version.`,
      duration: postUpdateToastMs,
      actions: this.whatsNew("post"),
    });
  }

  private whatsNew(kind: ReleaseNotesKind): ToastAction[] {
    // An empty list rather than null, so that `tellDownloaded` can spread it and simply gets no
    // button.
    if (!this.desktopFullApp.hasReleaseNotes) return [];
    return [{ id: "whats-new", label: t`What's new`, onClick: () => this.openReleaseNotes(kind) }];
  }
}
