import { type Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { plainPage } from "../plain-page.ts";
import { Refusal, readBody } from "../refusal.ts";
import { exchangeCode, type IdentityProvider, idTokenCheck } from "./providers.ts";
import { SignInClaims } from "./sign-in-claims.ts";

/** Begins the state of a sign-in that no page waits for, but the desktop program. */
const claimPrefix = "claim:";

const claimRequest = z.object({ nonce: z.string() });

const exchangeRequest = z.object({
  code: z.string(),
  codeVerifier: z.string(),
  redirectUri: z.string(),
});

/**
 * The way to a provider and back: with its answer to the page that has opened a window for it, or to the desktop program,
 * which asks for it.
 */
export function providerRoutes({ clock, settings }: ServiceParts): Hono<ServiceEnv> {
  const { google, apple } = settings.providers;
  const claims = new SignInClaims(clock);
  const checkApple = idTokenCheck(apple, clock);

  const pageOrigin = (origin: unknown): string => {
    if (typeof origin === "string" && settings.pageOrigins.includes(origin)) return origin;
    throw new Refusal(400, "This sign-in was not started by a page of the client.");
  };

  /** Where the answer goes. The nonce ties it to who has asked, so the state need say no more. */
  const stateOf = (c: Context, nonce: string) =>
    c.req.query("claimToken") ? claimPrefix + nonce : pageOrigin(c.req.query("returnOrigin"));

  const leadTo = (c: Context, provider: IdentityProvider, query: Record<string, string>) => {
    const nonce = required(c, "nonce");
    const url = new URL(provider.authorizationUrl);
    url.search = new URLSearchParams({
      state: stateOf(c, nonce),
      nonce,
      client_id: provider.clientId,
      redirect_uri: new URL(`${c.req.path}/done`, c.req.url).href,
      scope: "openid email",
      ...query,
    }).toString();
    return c.redirect(url);
  };

  return new Hono<ServiceEnv>()
    .get("/google-desktop", (c) =>
      leadTo(c, google, {
        response_type: "code",
        code_challenge: required(c, "codeChallenge"),
        code_challenge_method: "S256",
      }),
    )
    .get("/google-desktop/done", (c) => {
      const { state, code } = c.req.query();
      const message = code ? { type: "tovane-google-id-token", code } : null;
      return c.html(donePage(pageOrigin(state), message));
    })
    .post("/google-desktop/exchange", async (c) => {
      const idToken = await exchangeCode(google, await readBody(c, exchangeRequest));
      if (!idToken) throw new Refusal(400, "Google did not accept this sign-in. Please try again.");
      return c.json({ idToken });
    })
    .get("/apple", (c) =>
      leadTo(c, apple, { response_type: "code id_token", response_mode: "form_post" }),
    )
    .post("/apple/done", async (c) => {
      const { state, id_token: idToken } = await c.req.parseBody();
      if (typeof state === "string" && state.startsWith(claimPrefix)) {
        const nonce = state.slice(claimPrefix.length);
        const isSignedIn = typeof idToken === "string" && !!(await checkApple(idToken, nonce));
        if (isSignedIn) claims.keep(nonce, idToken);
        return c.html(returnPage(isSignedIn));
      }
      const message = idToken ? { type: "tovane-apple-id-token", idToken } : null;
      return c.html(donePage(pageOrigin(state), message));
    })
    .post("/desktop-sign-in/claim", async (c) => {
      const idToken = claims.take((await readBody(c, claimRequest)).nonce);
      c.header("Cache-Control", "no-store");
      return c.json(idToken ? { idToken } : { pending: true });
    });
}

function required(c: Context, name: string): string {
  const value = c.req.query(name);
  if (!value) throw new Refusal(400, `This sign-in needs a ${name}.`);
  return value;
}

/**
 * Without a message the window closes, which its opener takes for "Cancel". With one the opener closes
 * it: else it might see the window gone before the message is there.
 */
function donePage(origin: string, message: object | null) {
  return plainPage(
    "Back to Tovane",
    html`<p>You can close this window.</p>
      <script data-origin="${origin}" data-message="${JSON.stringify(message)}">
        const { dataset } = document.currentScript;
        const message = JSON.parse(dataset.message);
        if (message) opener?.postMessage(message, dataset.origin);
        else close();
      </script>`,
  );
}

function returnPage(isSignedIn: boolean) {
  const title = isSignedIn ? "Signed in" : "Sign-in was not completed";
  return plainPage(title, html`<p>You can return to Tovane.</p>`);
}
