import type { SpaceSummary } from "./accounts.ts";

/** What every way of signing in ends in. */
export interface SignInResult {
  user: { id: string; email: string };
  spaces: SpaceSummary[];
  sessionToken: string;
}

/** How the user's visit to a provider ended, be it in a popup or led by the shell. */
export type DesktopSignInResult =
  | { ok: true; idToken: string }
  | { ok: true; code: string; redirectUri?: string }
  | { ok: false; cancelled: true }
  | { ok: false; error: string };

/** The shell leads the user to a provider, mostly in the system's browser. A page has one such visit at a time. */
export interface AuthBridge {
  getGoogleIdToken?(request: {
    clientId: string;
    nonce: string;
    codeChallenge: string;
    codeVerifier: string;
  }): Promise<DesktopSignInResult>;
  getAppleIdToken?(request: { apiUrl: string; nonce: string }): Promise<DesktopSignInResult>;
  /** Nobody waits for the answer any more. */
  cancel?(): void;
}
