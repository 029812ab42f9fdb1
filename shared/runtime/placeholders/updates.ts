/*
 * Stays in the `idle` phase: a check returns that phase without looking anything up, and applying
 * an update answers false.
 */
import { EmptyModule } from "../runtime-module.ts";

export class UpdatesPlaceholder extends EmptyModule {
  readonly phase: string = "idle";
  readonly releaseNotes: string | null = null;
  readonly releaseNotesModalKind: "pre" | "post" | null = null;

  async checkForUpdates(): Promise<string> {
    return this.phase;
  }

  async applyUpdate(): Promise<boolean> {
    return false;
  }

  closeReleaseNotes() {}
}
