/*
 * Two routes carry the setup of a chat app. The start route keeps space, user and provider under a
 * key in `pages` and answers an address that holds this key. The page route takes no sign-in: the
 * key alone leads back to the kept setup. GET shows a form, and POST uses the key up and connects
 * the app.
 */
import { Hono } from "hono";
import { html } from "hono/html";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { plainPage } from "../plain-page.ts";
import { type PageUser, ProviderPages } from "../provider-pages.ts";
import { Refusal } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { connectChatApp } from "./connect-chat-app.ts";

const appNames = new Map([
  ["slack", "Slack"],
  ["whatsapp", "WhatsApp"],
  ["telegram", "Telegram"],
]);

const pagePath = "/fake-providers/chat-apps";

interface SetupPage extends PageUser {
  provider: string;
}

/** Stands in for a chat app's own page. */
export function chatAppRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const pages = new ProviderPages<SetupPage>(parts);

  return new Hono<ServiceEnv>()
    .post("/spaces/:spaceId/messaging/:provider/start", requireMember(parts), (c) => {
      const { spaceId, provider } = c.req.param();
      // Checked before a page is opened, so the title further down finds a name for each setup.
      if (!appNames.has(provider)) throw new Refusal(404, "There is no such chat app.");
      const { key } = pages.open({ spaceId, userId: c.get("identity"), provider });
      return c.json({ url: new URL(`${pagePath}/${key}`, c.req.url).href });
    })
    .on(["GET", "POST"], `${pagePath}/:key`, (c) => {
      const key = c.req.param("key");
      const setup = pages.find(key);
      if (!setup) return c.html(plainPage("This link has expired", html``), 410);
      if (c.req.method === "POST") {
        // Closed before connecting, so the same link cannot connect a second time.
        pages.close(key);
        return c.redirect(connectChatApp(parts, setup.spaceId, setup.provider), 303);
      }
      const form = html`<p>This page stands in for the app, and sends it nothing.</p>
        <form method="post"><button>Connect</button></form>`;
      return c.html(plainPage(`Add Tovane to ${appNames.get(setup.provider)}`, form));
    });
}
