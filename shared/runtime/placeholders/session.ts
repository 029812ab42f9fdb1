/*
 * Describes a client where neither a user nor a computer is signed in. The fields are constants
 * that agree with one another, and the two entry methods resolve with a refusal instead of
 * throwing, so callers must look at the result.
 */
import { EmptyModule } from "../runtime-module.ts";
import type { ActiveSession } from "../session/active-session.ts";

export class SessionPlaceholder extends EmptyModule {
  readonly activeSession: ActiveSession | null = null;
  readonly isLoading: boolean = false;
  readonly user: { id: string; email?: string } | null = null;
  readonly authModalVisible: boolean = false;
  readonly isLoggedInAsUser: boolean = false;
  readonly canAccessApp: boolean = false;
  readonly hasActiveSession: boolean = false;
  readonly isLoggedInAsComputer: boolean = false;
  /** Why the start of a user's session failed. */
  get startupError(): Error | null {
    return null;
  }

  /**
   * Ignores the user id and the space option, so `activeSession` is still null afterwards.
   */
  async enter(_userId: string, _options?: { spaceId?: string }): Promise<"ok" | "logged-out"> {
    return "logged-out";
  }

  async enterComputer(): Promise<"ok" | "no-computer"> {
    return "no-computer";
  }

  async logOutComputer(): Promise<void> {}

  dismissAuthModal() {}

  getSessionToken(): string | null {
    return null;
  }

  async signOutInvalidSession(): Promise<void> {}
}
