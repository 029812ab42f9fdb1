import { observableRef } from "mobx";
import { testUserId } from "../../sync/test-user.ts";
import { toError } from "../../to-error.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { AuthClient } from "../auth/auth-client.ts";
import { SessionPlaceholder } from "../placeholders/session.ts";
import type { ActiveSession } from "../session/active-session.ts";

// Stands in for signing in: the page works as a test user of the local service.

/** The user that the page's address names, as in "/?user=ben". */
export function testUserName(): string {
  return new URLSearchParams(location.search).get("user") || "anna";
}

export class TestUserAuth extends AuthClient {
  constructor(name: string, apiUrl: string) {
    super();
    this.configureTokenFetcher(async () => {
      const answer = await fetch(`${apiUrl}/dev/token?user=${encodeURIComponent(name)}`);
      return { ok: true, token: (await answer.json()).token };
    });
  }
}

export class TestUserSession extends SessionPlaceholder {
  override readonly user: { id: string };
  override readonly activeSession: ActiveSession;
  @observableRef private accessor connectError: Error | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    name: string,
  ) {
    super();
    const userId = testUserId(name);
    this.user = { id: userId };
    this.activeSession = { type: "user", userId, email: `${name}@test.example` };
  }

  override get startupError(): Error | null {
    return this.connectError;
  }

  /** The page does not wait for the database: it has work to show before. */
  override init() {
    this.runtime.db.connect().catch((reason) => {
      this.connectError = toError(reason);
    });
  }
}
