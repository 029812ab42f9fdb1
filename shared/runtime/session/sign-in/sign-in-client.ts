/*
 * Talks to the service's sign-in routes and turns each answer into a `SignInResult`, or into an
 * error whose message can be shown. An email sign-in is two plain requests: one sends the code,
 * the other trades it for the account. A provider sign-in has two halves: the visit gets an answer
 * from the shell or a popup, and the function it returns trades that answer for the account. The
 * caller can drop the second half if the user has moved on in between.
 */
import { t } from "@lingui/core/macro";
import { GOOGLE_OAUTH_CLIENT_ID } from "../../../build-settings/public-addresses.ts";
import { isRecord, textOf } from "../../../json.ts";
import type {} from "../../../types/shell-bridge.ts";
import type { DesktopSignInResult, SignInResult } from "../../../types/sign-in.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { codeText } from "../../ground/api/failure-text.ts";
import { parseSignInResult } from "./parse-sign-in-result.ts";
import { createPkcePair } from "./pkce.ts";
import { providerFailure, SignInCancelledError, type SignInProvider } from "./sign-in-failures.ts";
import { openAppleSignInPopup, openGoogleSignInPopup } from "./sign-in-popups.ts";

/** Signs in with what a provider has answered. */
export type FinishSignIn = () => Promise<SignInResult>;

export class GoogleSignInCancelledError extends SignInCancelledError {
  override name = "GoogleSignInCancelledError";
  override message = "Google sign-in was cancelled";
}

export class AppleSignInCancelledError extends SignInCancelledError {
  override name = "AppleSignInCancelledError";
  override message = "Apple sign-in was cancelled";
}

/** The service's sign-in routes. They go past the API client: there is no token yet to send. */
export class SignInClient {
  constructor(private readonly runtime: AppRuntime) {}

  /** Answers where the code shows when it comes by no mail; null when this user can't look there. */
  async sendCode(email: string): Promise<string | null | undefined> {
    const failure = t`Failed to send verification code`;
    const answer = await this.post("/auth/send-code", { email }, ["error", "message"], failure);
    // A missing `codePage` gives undefined and an empty one null. A relative page such as "/codes"
    // resolves against the API's address, while an absolute one stays as it is.
    if (!isRecord(answer) || !("codePage" in answer)) return undefined;
    const page = textOf(answer.codePage);
    return page ? new URL(page, this.runtime.api.baseUrl).href : null;
  }

  async signIn(email: string, otp: string): Promise<SignInResult> {
    const failure = t`Sign-in failed`;
    const answer = await this.post("/auth/sign-in/email-otp", { email, otp }, ["message"], failure);
    return parseSignInResult(answer, email);
  }

  /** Answers once the user is back. */
  async visitGoogle(): Promise<FinishSignIn> {
    const nonce = crypto.randomUUID();
    const { codeChallenge, codeVerifier } = await createPkcePair();
    const clientId = GOOGLE_OAUTH_CLIENT_ID;
    // Without a shell, or one that lacks this method, the optional chain gives undefined and the
    // popup opens instead. The popup gets only the challenge; the verifier stays here for the
    // exchange.
    const result = await (window.tovane?.auth?.getGoogleIdToken?.({
      clientId,
      nonce,
      codeChallenge,
      codeVerifier,
    }) ?? openGoogleSignInPopup({ ...this.popupRequest(nonce), codeChallenge }));

    // Only a cancellation ends the visit here. A result with an `error` passes, and is thrown by
    // `requireIdToken` once the caller finishes.
    if ("cancelled" in result) throw new GoogleSignInCancelledError();
    return async () => {
      const idToken = await this.idTokenFromGoogleResult(result, codeVerifier);
      return this.signInWithSocialIdToken("google", idToken, nonce);
    };
  }

  /** Answers once the user is back. */
  async visitApple(): Promise<FinishSignIn> {
    const nonce = crypto.randomUUID();
    const apiUrl = this.runtime.api.baseUrl;
    const result = await (window.tovane?.auth?.getAppleIdToken?.({ apiUrl, nonce }) ??
      openAppleSignInPopup(this.popupRequest(nonce)));

    if ("cancelled" in result) throw new AppleSignInCancelledError();
    // Being async, this turns a throw from `requireIdToken` into a rejection, as a failed request
    // would be.
    return async () =>
      this.signInWithSocialIdToken("apple", requireIdToken(result, "apple"), nonce);
  }

  private popupRequest(nonce: string) {
    return { apiUrl: this.runtime.api.baseUrl, nonce, returnOrigin: window.location.origin };
  }

  private async idTokenFromGoogleResult(
    result: DesktopSignInResult,
    codeVerifier: string,
  ): Promise<string> {
    // A failed result has neither field, so it goes this way too and its `error` is thrown. Only a
    // bare code needs the exchange.
    if ("idToken" in result || !("code" in result)) return requireIdToken(result, "google");
    // An answer read from the popup carries no `redirectUri`, so its code is exchanged with the
    // service's own page.
    const redirectUri =
      result.redirectUri ?? new URL("/auth/google-desktop/done", this.runtime.api.baseUrl).href;
    const answer = await this.post(
      "/auth/google-desktop/exchange",
      { code: result.code, codeVerifier, redirectUri },
      ["error"],
      providerFailure("google"),
    );
    return requireIdToken(answer, "google");
  }

  private async signInWithSocialIdToken(
    provider: SignInProvider,
    token: string,
    nonce: string,
  ): Promise<SignInResult> {
    const answer = await this.post(
      "/auth/sign-in/social",
      { provider, disableRedirect: true, idToken: { token, nonce } },
      ["message", "error"],
      providerFailure(provider),
    );
    // No address was typed on this way. An empty one passes here and is refused by `persistSignIn`
    // before anything is saved.
    return parseSignInResult(answer, "");
  }

  /**
   * A refusal throws the first of its `reasonFields` that holds a text. `failure` stands in for it,
   * and for the browser's own words when the service cannot be reached.
   */
  private async post(
    path: string,
    body: object,
    reasonFields: string[],
    failure: string,
  ): Promise<unknown> {
    const response = await this.runtime
      .fetch(this.runtime.api.baseUrl + path, {
        method: "POST",
        headers: { "Content-Type": "application/json" },
        body: JSON.stringify(body),
      })
      .catch((cause) => {
        throw new Error(failure, { cause });
      });
    // A body that is no JSON counts as null. After a refusal that leads to `failure`; after a
    // success it is left to the caller's checks.
    const answer: unknown = await response.json().catch(() => null);
    if (response.ok) return answer;
    // The order of `reasonFields` decides: for ["error", "message"], an answer with both texts
    // gives the one in `error`.
    const reason = reasonFields.map((field) => textAt(answer, field)).find(Boolean);
    throw new Error(reason ? codeText(reason) : failure);
  }
}

function requireIdToken(answer: unknown, provider: SignInProvider): string {
  const idToken = textAt(answer, "idToken");
  if (!idToken) throw new Error(textAt(answer, "error") || providerFailure(provider));
  return idToken;
}

function textAt(answer: unknown, field: string): string {
  // The cast claims more than is known, but reading a field of a string or a number just gives
  // undefined, and `?.` covers null.
  const value = (answer as Record<string, unknown> | null)?.[field];
  return typeof value === "string" ? value : "";
}
