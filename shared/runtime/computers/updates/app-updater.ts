import { action, observable } from "mobx";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { UpdatePhase } from "../list/update-state.ts";

/** The whole desktop program, or its pages over the air. */
export type UpdateInstallerKind = "full-app" | "ota";

/** What is left out stays as it was. */
interface UpdateInfo {
  versionLabel?: string | null;
  releaseNotes?: string | null;
}

/** The state of one way of updating. It installs nothing; a platform's subclass does. */
export class AppUpdater implements RuntimeModule {
  @observable accessor phase: UpdatePhase = "idle";
  @observable accessor availableVersion: string | null = null;
  @observable accessor releaseNotes: string | null = null;
  @observable accessor progressPercent: number | null = null;
  @observable accessor lastCheckedAt: number | null = null;
  @observable accessor lastError: string | null = null;
  @observable accessor lastErrorDetails: string | null = null;
  @observable accessor isApplying = false;

  constructor(readonly kind: UpdateInstallerKind) {}

  init() {}

  close() {}

  get hasReleaseNotes(): boolean {
    return Boolean(this.releaseNotes?.trim());
  }

  get requiresRestart(): boolean {
    return this.phase === "downloaded";
  }

  /** The installer's own word for its button, if it has one. */
  get applyActionLabel(): string | null {
    return null;
  }

  async checkForUpdates(): Promise<UpdatePhase> {
    return this.phase;
  }

  async downloadUpdate(): Promise<UpdatePhase> {
    return this.phase;
  }

  /** Whether installing has started. */
  async applyUpdate(): Promise<boolean> {
    return false;
  }

  @action markIdle(info: UpdateInfo = {}) {
    this.enter("idle");
    this.take(info);
  }

  @action markChecking() {
    this.enter("checking");
  }

  /** The notes stay: they may be those of the version that has just been installed. */
  @action markUpToDate() {
    this.enter("up-to-date");
    this.take({ versionLabel: null });
  }

  @action markAvailable(info: UpdateInfo = {}) {
    this.enter("available");
    this.take(info);
  }

  @action markDownloading(percent: number | null) {
    this.enter("downloading");
    if (percent === null || Number.isNaN(percent)) return;
    this.progressPercent = Math.min(100, Math.max(0, Math.round(percent * 10) / 10));
  }

  @action markDownloaded(info: UpdateInfo = {}) {
    this.enter("downloaded");
    this.take(info);
    this.progressPercent = 100;
  }

  @action markError(message: string, details: string | null = null) {
    this.enter("error");
    this.lastError = message;
    this.lastErrorDetails = details;
  }

  @action setApplying(isApplying: boolean) {
    this.isApplying = isApplying;
  }

  private enter(phase: UpdatePhase) {
    this.phase = phase;
    this.progressPercent = null;
    this.lastError = null;
    this.lastErrorDetails = null;
    if (phase !== "idle") this.lastCheckedAt = Date.now();
    if (phase !== "checking" && phase !== "downloading") this.isApplying = false;
  }

  private take({ versionLabel, releaseNotes }: UpdateInfo) {
    if (versionLabel !== undefined) this.availableVersion = versionLabel;
    if (releaseNotes !== undefined) this.releaseNotes = releaseNotes;
  }
}
