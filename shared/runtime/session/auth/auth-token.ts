import { attempt } from "../../../attempt.ts";

export type AuthTokenResult =
  | { ok: true; token: string }
  | { ok: false; reason: "unauthenticated" | "transient-error" | "offline" };

/** Where API tokens come from. One that throws counts as a transient error. */
export type TokenFetcher = () => Promise<AuthTokenResult>;

export const unauthenticated: AuthTokenResult = { ok: false, reason: "unauthenticated" };
export const transientError: AuthTokenResult = { ok: false, reason: "transient-error" };

/**
 * When a JSON Web Token that has just come ends by this device's clock; never, unless it says so. That
 * clock may be wrong, so the token's life counts where it names both ends.
 */
export function expiryOf(token: string): number {
  const base64 = (token.split(".")[1] ?? "").replaceAll("-", "+").replaceAll("_", "/");
  const { iat, exp } = attempt(() => JSON.parse(atob(base64))) ?? {};
  if (typeof exp !== "number") return Number.POSITIVE_INFINITY;
  return typeof iat === "number" ? Date.now() + (exp - iat) * 1000 : exp * 1000;
}
