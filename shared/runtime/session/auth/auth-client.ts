import type { SpaceSummary } from "../../../types/accounts.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { AuthManager } from "./auth-manager.ts";
import { type AuthTokenResult, transientError, unauthenticated } from "./auth-token.ts";

export interface ProfileUser {
  id: string;
  email?: string;
  /** The key of the avatar. */
  image?: string;
}

export interface SessionProfile {
  /** Null when the service did not tell. */
  user: ProfileUser | null;
  spaces?: SpaceSummary[];
  isLoading: boolean;
}

/** All callers wait for the one request for a token, so it must end on a line that has gone silent. */
const requestTimeoutMs = 30_000;
/** A person waits for this one. */
const signOutTimeoutMs = 5_000;

/** The runtime's `auth`: API tokens, and the requests that take an account's session token. */
export class AuthClient extends AuthManager {
  private runtime!: AppRuntime;

  constructor() {
    super();
    this.configureUserAuth();
  }

  setRuntime(runtime: AppRuntime) {
    this.runtime = runtime;
    const addNetworkListener = runtime.addNetworkListener?.bind(runtime);
    this.configureNetwork({
      isOffline: () => !runtime.utils.isOnline(),
      addOnlineListener:
        addNetworkListener && ((listener) => addNetworkListener(() => {}, listener)),
    });
  }

  /** From now on API tokens are those of the user that the page works as. */
  configureUserAuth() {
    this.configureCustomTokenSource(() => this.fetchUserToken());
  }

  async fetchSessionProfile(): Promise<SessionProfile> {
    const sessionToken = this.runtime.session.getSessionToken();
    const body = sessionToken
      ? await this.send("/auth/get-session", sessionToken)
          .then((response) => (response.ok ? response.json() : null))
          .catch(() => null)
      : null;
    if (!body?.user?.id) return { user: null, isLoading: false };
    const { id, email, image, spaces } = body.user;
    const user = { id, ...(email && { email }), ...(image && { image }) };
    return { user, spaces, isLoading: false };
  }

  /** Ends a session at the service, if that can be reached. */
  async signOut(sessionToken: string | null): Promise<void> {
    this.clearToken();
    if (!sessionToken) return;
    await this.send("/auth/sign-out", sessionToken, {
      method: "POST",
      keepalive: true,
      signal: AbortSignal.timeout(signOutTimeoutMs),
    }).catch(() => {});
  }

  private async fetchUserToken(): Promise<AuthTokenResult> {
    const sessionToken = this.runtime.session.getSessionToken();
    if (!sessionToken) return transientError;
    const response = await this.send("/auth/token", sessionToken);
    if (response.status === 401) return unauthenticated;
    const token = response.ok ? (await response.json()).token : null;
    return token ? { ok: true, token } : transientError;
  }

  private async send(path: string, sessionToken: string, init?: RequestInit): Promise<Response> {
    return this.runtime.fetch(this.runtime.api.baseUrl + path, {
      headers: { Authorization: `Bearer ${sessionToken}` },
      credentials: "omit",
      signal: AbortSignal.timeout(requestTimeoutMs),
      ...init,
    });
  }
}
