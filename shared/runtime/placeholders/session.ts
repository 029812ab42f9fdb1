import { EmptyModule } from "../runtime-module.ts";
import type { ActiveSession } from "../session/active-session.ts";

export class SessionPlaceholder extends EmptyModule {
  readonly activeSession: ActiveSession | null = null;
  readonly isLoading: boolean = false;
  readonly user: { id: string } | null = null;
  readonly isLoggedInAsUser: boolean = false;
  readonly canAccessApp: boolean = false;
  /** Why the start of a user's session failed. */
  get startupError(): Error | null {
    return null;
  }

  async signOutInvalidSession(): Promise<void> {}
}
