import { type Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { plainPage } from "../plain-page.ts";
import { Refusal, readBody } from "../refusal.ts";
import { exchangeCode, type IdentityProvider } from "./providers.ts";

const exchangeRequest = z.object({
  code: z.string(),
  codeVerifier: z.string(),
  redirectUri: z.string(),
});

/** The way of a sign-in window: to the provider, and with its answer back to the page that opened it. */
export function providerRoutes({ settings }: ServiceParts): Hono<ServiceEnv> {
  const { google, apple } = settings.providers;

  const pageOrigin = (origin: unknown): string => {
    if (typeof origin === "string" && settings.pageOrigins.includes(origin)) return origin;
    throw new Refusal(400, "This sign-in was not started by a page of the client.");
  };

  const leadTo = (c: Context, provider: IdentityProvider, query: Record<string, string>) => {
    const url = new URL(provider.authorizationUrl);
    url.search = new URLSearchParams({
      // The nonce ties the answer to its page, so the state need only say where that is.
      state: pageOrigin(c.req.query("returnOrigin")),
      nonce: required(c, "nonce"),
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
      const message = idToken ? { type: "tovane-apple-id-token", idToken } : null;
      return c.html(donePage(pageOrigin(state), message));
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
