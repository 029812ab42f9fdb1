import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { html } from "hono/html";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { plainPage } from "../plain-page.ts";
import { Refusal } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { connectChatApp } from "./connect-chat-app.ts";

const appNames = new Map([
  ["slack", "Slack"],
  ["whatsapp", "WhatsApp"],
  ["telegram", "Telegram"],
]);

const pagePath = "/fake-providers/chat-apps";
const setupLastsMs = 15 * 60_000;

/** Stands in for a chat app's own page. That has no token of the user: its address is the permission. */
export function chatAppRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { clock } = parts;
  const setups = new Map<string, { spaceId: string; provider: string; endsAt: number }>();
  const dropExpired = () => {
    for (const [ticket, { endsAt }] of setups) if (endsAt <= clock.now()) setups.delete(ticket);
  };

  return new Hono<ServiceEnv>()
    .post("/spaces/:spaceId/messaging/:provider/start", requireMember(parts), (c) => {
      const { spaceId, provider } = c.req.param();
      if (!appNames.has(provider)) throw new Refusal(404, "There is no such chat app.");
      dropExpired();
      const ticket = randomUUID();
      setups.set(ticket, { spaceId, provider, endsAt: clock.now() + setupLastsMs });
      return c.json({ url: new URL(`${pagePath}/${ticket}`, c.req.url).href });
    })
    .on(["GET", "POST"], `${pagePath}/:ticket`, (c) => {
      dropExpired();
      const ticket = c.req.param("ticket");
      const setup = setups.get(ticket);
      if (!setup) return c.html(plainPage("This link has expired", html``), 410);
      if (c.req.method === "POST") {
        setups.delete(ticket);
        return c.redirect(connectChatApp(parts, setup.spaceId, setup.provider), 303);
      }
      const form = html`<p>This page stands in for the app, and sends it nothing.</p>
        <form method="post"><button>Connect</button></form>`;
      return c.html(plainPage(`Add Tovane to ${appNames.get(setup.provider)}`, form));
    });
}
