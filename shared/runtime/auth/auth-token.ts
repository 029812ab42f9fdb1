import { attempt } from "../../attempt.ts";

export type AuthTokenResult =
  | { ok: true; token: string }
  | { ok: false; reason: "unauthenticated" | "transient-error" | "offline" };

/** Where API tokens come from. One that throws counts as a transient error. */
export type TokenFetcher = () => Promise<AuthTokenResult>;

export const UNAUTHENTICATED: AuthTokenResult = { ok: false, reason: "unauthenticated" };
export const TRANSIENT_ERROR: AuthTokenResult = { ok: false, reason: "transient-error" };

/** When a JSON Web Token ends, in milliseconds since the epoch; never, unless it says so. */
export function expiryOf(token: string): number {
  const base64 = (token.split(".")[1] ?? "").replaceAll("-", "+").replaceAll("_", "/");
  const seconds = attempt(() => JSON.parse(atob(base64)).exp);
  return typeof seconds === "number" ? seconds * 1000 : Number.POSITIVE_INFINITY;
}
