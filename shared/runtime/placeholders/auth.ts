/*
 * Answers as a signed-out client: no token, empty headers, and an `unauthenticated` result instead
 * of a thrown error.
 */
import type { Disposer } from "../disposers.ts";

export type AuthTokenResult =
  | { ok: true; token: string }
  | { ok: false; reason: "unauthenticated" | "transient-error" | "offline" };

export class AuthPlaceholder {
  getAuthToken(): string | null {
    return null;
  }

  getAuthHeaders(): Record<string, string> {
    return {};
  }

  async initTokenResult(): Promise<AuthTokenResult> {
    return { ok: false, reason: "unauthenticated" };
  }

  async refreshToken(): Promise<string | null> {
    return null;
  }

  subscribe(_listener: () => void): Disposer {
    // Nothing was registered, so the listener is never called and there is nothing to undo.
    return () => {};
  }
}
