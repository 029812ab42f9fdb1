/*
 * Describes a runtime without a space: the list is empty and the current space null.
 * `setCurrentSpace` resolves without selecting anything, so the id is still null afterwards.
 */
import type { SpaceSummary } from "../../types/accounts.ts";
import { EmptyModule } from "../runtime-module.ts";

export class SpacePlaceholder extends EmptyModule {
  readonly spaces: SpaceSummary[] = [];
  readonly spacesReady: boolean = false;
  readonly currentSpaceId: string | null = null;
  readonly currentSpace: SpaceSummary | null = null;
  readonly currentSpaceLogoUrl: string | null = null;

  logoUrlForSpace(_spaceId: string): string | null {
    return null;
  }

  async setCurrentSpace(_spaceId: string): Promise<void> {}
}
