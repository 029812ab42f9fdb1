/*
 * Holds up to two installers, one of each kind, and answers for whichever has the most to tell at
 * the moment. The phase, notes and restart state are read through activeInstaller, so they can
 * move from one installer to the other when a phase changes. Installers have to be registered
 * before init, which starts just those it finds.
 */
import { action, computed, observable, observableRef } from "mobx";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { UpdatePhase } from "../list/update-state.ts";
import type { AppUpdater } from "./app-updater.ts";

/** The notes of an update that waits, or of the one that was just installed. */
export type ReleaseNotesKind = "pre" | "post";

/** The installer with the lowest number has the most to tell. */
const relevance: Record<UpdatePhase, number> = {
  available: 0,
  downloading: 0,
  downloaded: 0,
  checking: 1,
  idle: 2,
  "up-to-date": 2,
  error: 3,
};

/** Whether there is a newer version, as the installers of the platform know it. */
export class UpdatesStore implements RuntimeModule {
  @observableRef accessor fullApp: AppUpdater | null = null;
  @observableRef accessor ota: AppUpdater | null = null;
  @observable accessor installedVersion: string | null = null;
  @observable accessor installedBuild: string | null = null;
  @observable accessor releaseNotesModalKind: ReleaseNotesKind | null = null;

  init() {
    for (const installer of this.installers) installer.init();
  }

  close() {
    this.closeReleaseNotes();
    for (const installer of this.installers) installer.close();
  }

  @computed get activeInstaller(): AppUpdater | null {
    // With fullApp at "up-to-date" (2) and ota at "downloaded" (0), ota is chosen. The sort is
    // stable, so on equal numbers fullApp wins. An error ranks last and shows only if no other
    // installer has a better phase.
    return this.installers.sort((a, b) => relevance[a.phase] - relevance[b.phase])[0] ?? null;
  }

  get phase(): UpdatePhase {
    return this.activeInstaller?.phase ?? "idle";
  }

  get releaseNotes(): string | null {
    return this.activeInstaller?.releaseNotes ?? null;
  }

  get hasReleaseNotes(): boolean {
    return this.activeInstaller?.hasReleaseNotes ?? false;
  }

  get requiresRestart(): boolean {
    return this.activeInstaller?.requiresRestart ?? false;
  }

  get defaultModalKind(): ReleaseNotesKind {
    return this.requiresRestart ? "pre" : "post";
  }

  @action openReleaseNotes(kind = this.defaultModalKind) {
    // Without notes the request is dropped, and a modal that is already open keeps its kind.
    if (this.hasReleaseNotes) this.releaseNotesModalKind = kind;
  }

  @action closeReleaseNotes() {
    this.releaseNotesModalKind = null;
  }

  @action registerInstaller(installer: AppUpdater) {
    // A second installer of the same kind takes the place of the first, which is not closed here.
    if (installer.kind === "full-app") this.fullApp = installer;
    else if (installer.kind === "ota") this.ota = installer;
    else throw new Error(`Unknown update installer kind: ${installer.kind}`);
  }

  @action setInstalledInfo(info: { installedVersion?: string; installedBuild?: string }) {
    // A part that is left out keeps its value, so version and build can arrive in separate calls.
    this.installedVersion = info.installedVersion ?? this.installedVersion;
    this.installedBuild = info.installedBuild ?? this.installedBuild;
  }

  async checkForUpdates(): Promise<UpdatePhase> {
    // The phase is read after all checks have ended, so it may come from another installer than
    // before.
    await Promise.all(this.installers.map((installer) => installer.checkForUpdates()));
    return this.phase;
  }

  async applyUpdate(): Promise<boolean> {
    return this.activeInstaller?.applyUpdate() ?? false;
  }

  private get installers(): AppUpdater[] {
    // The filter makes a new array on each call, which is why activeInstaller may sort it in
    // place. The order here decides ties.
    return [this.fullApp, this.ota].filter((installer) => installer !== null);
  }
}
