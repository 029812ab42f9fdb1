/*
 * Narrows an unknown answer step by step and throws a translated message at the first part that is
 * missing: the record, the user's id, the spaces, then the token.
 */
import { t } from "@lingui/core/macro";
import { isRecord } from "../../../json.ts";
import type { SignInResult } from "../../../types/sign-in.ts";

/** Checks the service's answer to a sign-in, so that no half account is ever saved. */
export function parseSignInResult(response: unknown, fallbackEmail: string): SignInResult {
  if (!isRecord(response)) throw new Error(t`Sign-in succeeded but no result returned`);
  const { user, session } = response;
  if (!isRecord(user) || typeof user.id !== "string") {
    throw new Error(t`Sign-in succeeded but no user returned`);
  }
  if (!Array.isArray(user.spaces)) {
    throw new Error(t`Sign-in succeeded but no space membership returned`);
  }
  // Where both hold a string, the session's token wins. Without a session record the first entry
  // is `false`, which `find` passes over.
  const sessionToken = [isRecord(session) && session.token, response.token].find(
    (token) => typeof token === "string",
  );
  if (sessionToken === undefined) {
    throw new Error(t`Sign-in succeeded but no session token returned`);
  }
  const email = typeof user.email === "string" ? user.email : fallbackEmail;
  return { user: { id: user.id, email }, spaces: user.spaces, sessionToken };
}
