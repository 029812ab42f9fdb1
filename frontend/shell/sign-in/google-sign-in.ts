/*
 * Starts a Google sign-in and waits for its code. The loopback server has to run first, because
 * its port is part of the redirect address in the Google URL. After that, the server's answer
 * races against the opened page, and the first to settle gives the result.
 */
import { recordOf } from "#shared/json.ts";
import type { DesktopSignInResult } from "#shared/types/sign-in.ts";
import { exactServiceUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";
import { serviceUrl } from "../windows/loading/shell-page-url.ts";
import { startGoogleLoopbackServer } from "./google-loopback.ts";
import { openDesktopSignInStart } from "./provider-page.ts";
import { isSignInNonce } from "./sign-in-nonce.ts";

interface GoogleRequest {
  clientId: string;
  nonce: string;
  codeChallenge: string;
  /**
   * Checked with the rest, but never put into the URL: only the challenge goes there.
   */
  codeVerifier: string;
}

/**
 * Gets a code from Google for the page that asks (RFC 8252, with PKCE). The page trades it for a token: the shell never
 * has one.
 */
export async function completeGoogleDesktopSignIn(
  shell: Pick<Shell, "host" | "environment" | "menuLabels">,
  payload: unknown,
  signal: AbortSignal,
): Promise<DesktopSignInResult> {
  const request = recordOf(payload);
  if (!isGoogleRequest(request)) return { ok: false, error: "Google sign-in is not available" };
  const { redirectUri, answer } = await startGoogleLoopbackServer(
    request.nonce,
    shell.menuLabels,
    signal,
  );
  const apiUrl = exactServiceUrl(serviceUrl(shell.environment));
  const url = buildGoogleLoopbackAuthUrl(apiUrl, { ...request, redirectUri });
  return Promise.race([answer, openDesktopSignInStart(shell, url, signal)]);
}

export function buildGoogleLoopbackAuthUrl(
  apiUrl: string,
  request: Omit<GoogleRequest, "codeVerifier"> & { redirectUri: string },
): string {
  // An absolute GOOGLE_ACCOUNTS_URL makes the base irrelevant; a relative one is resolved against
  // the service.
  const url = new URL(`${import.meta.env.GOOGLE_ACCOUNTS_URL}/o/oauth2/v2/auth`, apiUrl);
  // The nonce goes out twice: as the state it comes back in the redirect, where the loopback
  // server compares it, and as the nonce it ends up in the ID token.
  url.search = new URLSearchParams({
    client_id: request.clientId,
    response_type: "code",
    scope: "openid email profile",
    redirect_uri: request.redirectUri,
    nonce: request.nonce,
    state: request.nonce,
    prompt: "select_account",
    code_challenge: request.codeChallenge,
    code_challenge_method: "S256",
  }).toString();
  return url.href;
}

/**
 * The payload is of unknown shape, so one missing or malformed field refuses the request before a
 * port is opened.
 */
function isGoogleRequest(request: object): request is GoogleRequest {
  const { clientId, nonce, codeChallenge, codeVerifier } = request as Partial<GoogleRequest>;
  return (
    isGoogleDesktopClientId(clientId) &&
    isSignInNonce(nonce) &&
    isGoogleDesktopCodeChallenge(codeChallenge) &&
    isGoogleDesktopCodeChallenge(codeVerifier)
  );
}

function isGoogleDesktopClientId(value: unknown): boolean {
  return (
    typeof value === "string" &&
    value.length >= 20 &&
    value.length <= 128 &&
    /^[\w.-]+\.apps\.googleusercontent\.com$/.test(value)
  );
}

/**
 * Used for the challenge and the verifier alike. A SHA-256 hash is 32 bytes, which makes 43
 * characters of unpadded base64url, the lower limit here.
 */
function isGoogleDesktopCodeChallenge(value: unknown): boolean {
  return typeof value === "string" && /^[\w-]{43,128}$/.test(value);
}
