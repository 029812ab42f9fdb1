import { computed } from "mobx";
import type { SpaceSummary } from "../../../types/accounts.ts";
import type { AppRuntime } from "../../app-runtime.ts";

export type MembershipState = "unknown" | "has-spaces" | "empty";

/** What the accounts of this device remember of the identity's spaces, before any row has synced. */
export class SpaceMembership {
  constructor(private readonly runtime: AppRuntime) {}

  get cachedSpaces(): readonly SpaceSummary[] {
    return this.remembered ?? [];
  }

  /** Only a user is ever known to have none. */
  @computed get state(): MembershipState {
    if (this.cachedSpaces.length > 0) return "has-spaces";
    const isUser = this.runtime.session.activeSession?.type === "user";
    return isUser && this.remembered ? "empty" : "unknown";
  }

  private get remembered(): readonly SpaceSummary[] | undefined {
    const { accounts, session } = this.runtime;
    const active = session.activeSession;
    if (!active) return undefined;
    return active.type === "user"
      ? accounts.findById(active.userId)?.spaces
      : accounts.getComputerSpaces(active.computerId);
  }
}
