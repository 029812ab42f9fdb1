import type { DesktopHost } from "#platform/desktop/contract.ts";
import type { BrowserEngineHooks, EngineProfile, Profiles, SitePermissions } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import { answer, Refusal } from "./operations.ts";
import type { RequestRules } from "./request-rules.ts";

/**
 * What a page saves leads nowhere until the user has chosen a place for it. Only after a press Chromium asks whether a page
 * may copy something. And "filesystem" is no more than a part of the site's own storage.
 */
const allowedToAll = ["download", "clipboardSanitizedWrite", "filesystem"];

/** Each profile has a partition of its own, with its cookies and storage. */
export class EngineProfiles implements Profiles {
  private readonly known = new Map<
    string,
    Pick<EngineProfile, "persistence" | "partitionOrStoreId">
  >();

  constructor(
    private readonly host: DesktopHost,
    private readonly hooks: BrowserEngineHooks,
    private readonly tabs: EngineTabs,
    private readonly rules: RequestRules,
  ) {}

  find(profileId: string) {
    const profile = this.known.get(profileId);
    if (!profile) throw new Refusal("profile_not_found", `Browser profile ${profileId} is unknown`);
    return profile;
  }

  partitionOf(profileId: string): string | null {
    return this.known.get(profileId)?.partitionOrStoreId ?? null;
  }

  permissionsOf(profileId: string): SitePermissions {
    const { incognitoPermissions, sitePermissions } = this.hooks;
    return this.find(profileId).persistence === "incognito"
      ? incognitoPermissions
      : sitePermissions;
  }

  readonly ensureProfile = ({ profileId, ...profile }: EngineProfile) =>
    answer({}, () => {
      if (this.known.has(profileId)) return;
      this.known.set(profileId, profile);
      const session = this.host.sessions.fromPartition(profile.partitionOrStoreId);
      const permissions = this.permissionsOf(profileId);
      session.onPermissionRequest(
        ({ origin, permission }) =>
          allowedToAll.includes(permission) || permissions.decision(origin, permission),
      );
    });

  readonly removeProfile = (profileId: string) =>
    answer({}, async () => {
      const { persistence, partitionOrStoreId } = this.find(profileId);
      for (const tab of this.tabs.all) if (tab.status.profileId === profileId) this.tabs.end(tab);
      this.known.delete(profileId);
      this.rules.forget(partitionOrStoreId);
      // Nobody else gets to what lies in memory. Clearing that when its last page has gone can crash Chromium.
      if (persistence !== "persistent") return;
      await this.host.sessions.fromPartition(partitionOrStoreId).clearStorageData();
    });
}
