import { t } from "@lingui/core/macro";
import type {} from "../../../types/shell-bridge.ts";
import type { UpdateStatusEvent } from "../../../types/updates.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { UpdatePhase } from "../list/update-state.ts";
import { AppUpdater } from "./app-updater.ts";

type OnDownloaded = (event: UpdateStatusEvent) => void;

/** Follows the shell, which finds, downloads and installs new versions of the desktop program. */
export class FullAppInstaller extends AppUpdater {
  private onDownloaded: OnDownloaded | null = null;
  private readonly disposers = new Disposers();

  constructor() {
    super("full-app");
  }

  override init() {
    this.disposers.add(this.bridge?.onStatus((event) => this.takeStatus(event)) ?? null);
  }

  override close() {
    this.disposers.dispose();
    this.onDownloaded = null;
  }

  override get applyActionLabel(): string | null {
    if (this.isApplying) return t`Relaunching...`;
    return this.requiresRestart ? t`Relaunch` : null;
  }

  setOnDownloaded(callback: OnDownloaded | null) {
    this.onDownloaded = callback;
  }

  override async checkForUpdates(): Promise<UpdatePhase> {
    this.markChecking();
    try {
      await this.bridge?.checkNow();
      // No event came: there is no shell, or it had nothing to say.
      if (this.phase === "checking") this.markUpToDate();
    } catch {
      this.markError(t`Tovane could not start the desktop update check.`);
    }
    return this.phase;
  }

  /** The shell downloads by itself what a check finds. */
  override downloadUpdate(): Promise<UpdatePhase> {
    return this.checkForUpdates();
  }

  /** A later check may have failed. What is loaded still is, and only the shell knows of it. */
  override async applyUpdate(): Promise<boolean> {
    if (!this.bridge) return false;
    this.setApplying(true);
    this.bridge.installNow();
    return true;
  }

  private get bridge() {
    return window.tovane?.update;
  }

  private takeStatus(event: UpdateStatusEvent): void {
    const info = { versionLabel: event.version ?? null, releaseNotes: event.releaseNotes ?? null };
    switch (event.status) {
      case "checking":
        this.markChecking();
        break;
      case "available":
        this.markAvailable(info);
        break;
      case "not-available":
        this.markUpToDate();
        break;
      case "downloading":
        this.markDownloading(event.percent ?? null);
        break;
      case "downloaded":
        this.markDownloaded(info);
        this.onDownloaded?.(event);
        break;
      case "error":
        this.markError(event.message || t`Tovane could not fetch update state.`, event.detail);
    }
  }
}
