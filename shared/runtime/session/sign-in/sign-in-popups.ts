/*
 * Opens a provider's page in a window of its own and waits for the message that page posts back.
 * The two exported functions differ in address, message type and the answers they accept;
 * `openPopup` does the waiting for both. Its promise resolves for a blocked window and for a
 * closed one too, so callers have to look into the result.
 */
import { t } from "@lingui/core/macro";
import type { DesktopSignInResult } from "../../../types/sign-in.ts";

/** A window of another origin does not tell when it closes; it has to be asked. */
const closedCheckMs = 300;

interface PopupRequest {
  apiUrl: string;
  nonce: string;
  returnOrigin: string;
}

interface Popup {
  url: URL;
  name: string;
  messageType: string;
  blockedError: string;
  /** Null for a message without an answer. */
  readAnswer(message: Record<string, unknown>): DesktopSignInResult | null;
}

export function openGoogleSignInPopup({
  apiUrl,
  nonce,
  returnOrigin,
  codeChallenge,
}: PopupRequest & { codeChallenge: string }): Promise<DesktopSignInResult> {
  const query = new URLSearchParams({ nonce, returnOrigin, codeChallenge });
  return openPopup({
    url: new URL(`/auth/google-desktop?${query}`, apiUrl),
    name: "tovane-google-signin",
    messageType: "tovane-google-id-token",
    blockedError: t`Google sign-in popup was blocked`,
    // A token is preferred, as it needs no exchange; a code is the second choice.
    readAnswer: (message) => readIdToken(message) ?? readCode(message),
  });
}

export function openAppleSignInPopup({
  apiUrl,
  nonce,
  returnOrigin,
}: PopupRequest): Promise<DesktopSignInResult> {
  return openPopup({
    url: new URL(`/auth/apple?${new URLSearchParams({ nonce, returnOrigin })}`, apiUrl),
    name: "tovane-apple-signin",
    messageType: "tovane-apple-id-token",
    blockedError: t`Apple sign-in popup was blocked`,
    readAnswer: readIdToken,
  });
}

function readIdToken({ idToken }: Record<string, unknown>): DesktopSignInResult | null {
  // An empty token counts as no answer, so the popup goes on waiting.
  return typeof idToken === "string" && idToken ? { ok: true, idToken } : null;
}

function readCode({ code }: Record<string, unknown>): DesktopSignInResult | null {
  return typeof code === "string" && code ? { ok: true, code } : null;
}

async function openPopup({
  url,
  name,
  messageType,
  blockedError,
  readAnswer,
}: Popup): Promise<DesktopSignInResult> {
  // This runs before anything is awaited, so the window opens in the caller's own turn. A second
  // call with the same name reuses a window that is still open.
  const popup = window.open(url, name, "width=440,height=640");
  if (!popup) return { ok: false, error: blockedError };

  return new Promise((resolve) => {
    // Whichever comes first, answer or closing, stops both the listener and the check, so neither
    // outlives the promise.
    const settle = (result: DesktopSignInResult) => {
      window.removeEventListener("message", onMessage);
      clearInterval(closedCheck);
      if (!popup.closed) popup.close();
      resolve(result);
    };
    const onMessage = ({ origin, data }: MessageEvent) => {
      // The origin must match exactly, since any window may post here. `?.` lets messages without
      // data pass by.
      const answer = origin === url.origin && data?.type === messageType && readAnswer(data);
      if (answer) settle(answer);
    };
    const closedCheck = setInterval(() => {
      if (popup.closed) settle({ ok: false, cancelled: true });
    }, closedCheckMs);
    window.addEventListener("message", onMessage);
  });
}
