/*
 * Runs a small HTTP server on this machine that receives the redirect at the end of a Google
 * sign-in and turns it into a result. Starting it yields the address to redirect to and a promise
 * of the answer. The first request that counts as an answer gets a closing page, shuts the server
 * and settles the promise; others get a 404 and the wait goes on.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { escapeMarkup } from "#shared/runtime/browser/markup-text.ts";
import type { DesktopSignInResult } from "#shared/types/sign-in.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import type { MenuLabels } from "../menus/menu-labels.ts";

const GOOGLE_LOOPBACK_PATH = "/google-sign-in";

/** Listens for the browser that Google sends back, until there is an answer or the signal ends it. */
export async function startGoogleLoopbackServer(
  expectedNonce: string,
  labels: MenuLabels,
  signal: AbortSignal,
) {
  const server = createServer();
  const answer = new Promise<DesktopSignInResult>((resolve) => {
    server.on("request", ({ url = "" }, response) => {
      const result = readGoogleLoopbackCallback(url, expectedNonce);
      if (!result) {
        response.writeHead(404).end();
        return;
      }
      response.writeHead(200, {
        "Content-Type": "text/html; charset=utf-8",
        // Else the browser would hold the server open.
        Connection: "close",
      });
      const outcome = labels.of(result.ok ? "signedIn" : "notSignedIn");
      response.end(loopbackDonePage(labels.of("signIn"), outcome));
      server.close();
      // A code travels with its redirect address, since trading it for a token requires the same
      // address again. The constant is declared further down, but no request can arrive before the
      // server listens.
      resolve("code" in result ? { ...result, redirectUri } : result);
    });
  });
  // This frees the port but leaves the answer pending, so a caller must have another way to end
  // its wait.
  signal.addEventListener("abort", () => server.close());
  // Port 0 lets the system pick a free one, which can be read only once the server is listening.
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const redirectUri = `http://127.0.0.1:${port}${GOOGLE_LOOPBACK_PATH}`;
  return { redirectUri, answer };
}

/** Null for what is no answer of Google's, such as a request for an icon. */
function readGoogleLoopbackCallback(
  target: string,
  expectedNonce: string,
): DesktopSignInResult | null {
  const url = parseUrl(`http://127.0.0.1${target}`);
  if (!url) return { ok: false, cancelled: true };
  if (url.pathname !== GOOGLE_LOOPBACK_PATH) return null;
  const { searchParams: query } = url;
  // The user's own refusal is a cancellation and not an error to show.
  if (query.get("error") === "access_denied") return { ok: false, cancelled: true };
  const code = query.get("code");
  const isForUs = query.get("state") === expectedNonce;
  return code && isForUs ? { ok: true, code } : { ok: false, error: "Google sign-in failed" };
}

function loopbackDonePage(title: string, outcome: string): string {
  return `<!doctype html>
<html>
<meta charset="utf-8">
<title>${escapeMarkup(title)}</title>
<style>
  body { display: grid; place-items: center; height: 100vh; margin: 0; background: #111; }
  p { color: #999; font: 14px system-ui, sans-serif; }
</style>
<p>${escapeMarkup(outcome)}</p>
</html>`;
}
