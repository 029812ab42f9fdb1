import { Hono } from "hono";
import { html } from "hono/html";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { plainPage } from "../plain-page.ts";

/** Stands in for the extension of the user's own browser. */
export function pairingPage({ browsers, pairingPages }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>()
    .get("/", (c) => c.html(form))
    .post("/", (c) => {
      const sessionId = c.req.query("token") ?? "";
      const browser = pairingPages.find(sessionId) && browsers.pair(sessionId);
      return c.html(browser ? paired(browser) : outdated);
    });
}

const form = plainPage(
  "Pair this browser",
  html`<p>This page stands in for the browser extension. No browser is really driven.</p>
    <form method="post"><button autofocus>Pair</button></form>`,
);

const paired = (browser: string) =>
  plainPage("Paired", html`<p>${browser} is connected. You can close this page.</p>`);

const outdated = plainPage(
  "Out of date",
  html`<p>Nobody waits for this browser any longer. Connect it once more.</p>`,
);
