/*
 * Signs in with Apple through the service: it checks the page's request, opens the start page with
 * a nonce, and meanwhile asks the service for the result under that same nonce. Whichever of the
 * two settles first gives the result. The race doesn't stop the other one: the asking ends with an
 * answer of its own or with the signal.
 */
import { SERVICE_APP_DOMAIN } from "#shared/build-settings/public-addresses.ts";
import { recordOf, textOf } from "#shared/json.ts";
import type { DesktopSignInResult } from "#shared/types/sign-in.ts";
import { exactServiceUrl, isTovaneHost, parseUrl } from "#shared/url/own-addresses.ts";
import type { Clock } from "../clock.ts";
import type { Shell } from "../shell.ts";
import { openDesktopSignInStart } from "./provider-page.ts";
import { isSignInNonce } from "./sign-in-nonce.ts";

const APPLE_WEB_START_PATH = "/auth/apple";
const CLAIM_PATH = "/auth/desktop-sign-in/claim";
const CLAIM_POLL_MS = 700;

/** Apple answers the service alone, which keeps the answer for whoever knows the nonce. */
export async function completeAppleWebSignIn(
  shell: Pick<Shell, "host" | "clock" | "menuLabels">,
  payload: unknown,
  signal: AbortSignal,
): Promise<DesktopSignInResult> {
  const { nonce, ...request } = recordOf(payload);
  const apiUrl = exactServiceUrl(textOf(request.apiUrl) ?? "");
  // Both checks come before any request or page, since the nonce is about to be sent to this
  // address.
  if (!isTrustedAppleAuthApiUrl(apiUrl) || !isSignInNonce(nonce)) {
    return { ok: false, error: "Apple sign-in is not available" };
  }
  const url = new URL(APPLE_WEB_START_PATH, apiUrl);
  url.search = new URLSearchParams({ nonce, claimToken: nonce }).toString();
  return Promise.race([
    claimDesktopSignInResult(apiUrl, nonce, shell.clock, signal),
    openDesktopSignInStart(shell, url.href, signal),
  ]);
}

/** Asks until there is an answer: a service that can't be reached may be back the next time. */
async function claimDesktopSignInResult(
  apiUrl: string,
  nonce: string,
  clock: Clock,
  signal: AbortSignal,
): Promise<DesktopSignInResult> {
  while (!signal.aborted) {
    const answer = recordOf(await askForClaim(apiUrl, nonce, signal).catch(() => null));
    // While the answer is pending, both stay undefined, and the loop waits for another round.
    const [idToken, code] = answer.pending ? [] : [answer.idToken, answer.code].map(textOf);
    if (idToken) return { ok: true, idToken };
    if (code) return { ok: true, code };
    // An abort doesn't cut this wait short, so the cancelled result may come up to 700 ms after
    // it.
    await new Promise<void>((resolve) => clock.after(CLAIM_POLL_MS, resolve));
  }
  return { ok: false, cancelled: true };
}

async function askForClaim(apiUrl: string, nonce: string, signal: AbortSignal): Promise<unknown> {
  const response = await fetch(new URL(CLAIM_PATH, apiUrl), {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ nonce }),
    signal,
  });
  // A refusal gives null and a body that isn't JSON rejects; the caller treats both as no answer
  // yet.
  return response.ok ? response.json() : null;
}

/** Below the domain of apps lies anyone's code. */
export function isTrustedAppleAuthApiUrl(text: string): boolean {
  const url = parseUrl(text);
  if (!url) return false;
  const { protocol, hostname } = url;
  // Plain HTTP is accepted for this machine alone, on whatever port.
  if (protocol === "http:") return hostname === "localhost" || hostname === "127.0.0.1";
  const isApp = hostname.endsWith(`.${SERVICE_APP_DOMAIN}`);
  return protocol === "https:" && isTovaneHost(hostname) && !isApp;
}
