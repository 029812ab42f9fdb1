/*
 * Serves a small messenger under a host name of its own: the frame page, the widget script that
 * the page loads, and the conversations that the widget reads and writes. The conversation routes
 * know the user by a bearer token made for this audience, which `signForMessenger` hands out first
 * and each answer to a poll renews. Storing and waiting are left to `supportConversations`.
 */
import { type Context, Hono } from "hono";
import { html, raw } from "hono/html";
import { z } from "zod";
import { answerOnce } from "../answer-once.ts";
import { bearerOf } from "../auth/require-identity.ts";
import type { Tokens } from "../auth/tokens.ts";
import { withFaults } from "../dev/faults.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { limitBodies } from "../request-size.ts";
import { frameScript } from "./widget/frame-script.ts";
import { widgetScript } from "./widget/widget-script.ts";

/**
 * Matches the whole host with or without a port, in any case, so "support.localhost:3000" fits and
 * "my.support.localhost" does not.
 */
export const messengerHostName = /^support\.localhost(:\d+)?$/i;

const audience = "support-messenger";
const tokenSeconds = 3600;

/** How long a request for newer messages waits. Some proxies end one after half a minute. */
const patienceMs = 25_000;

/**
 * Trimming comes before the length check, so a text of blanks alone is refused.
 */
const written = z.object({ text: z.string().trim().min(1) });

/** The token is good for the messenger alone. */
export function signForMessenger(tokens: Tokens, userId: string): Promise<string> {
  return tokens.signFor(userId, audience, tokenSeconds);
}

/** Stands in for the outside service whose messenger the client shows. Nothing else answers under its name. */
export function messengerHost(parts: ServiceParts): Hono<ServiceEnv> {
  const { clock, faults, settings, supportConversations, tokens, users } = parts;
  const userOf = async (c: Context<ServiceEnv>): Promise<string> => {
    const claims = await tokens.verify(bearerOf(c), audience);
    // A token can outlive its user, so the user is looked up on each request.
    if (!claims || !users.byId(claims.identity)) {
      throw new Refusal(401, "The messenger does not know you, or not any more.");
    }
    return claims.identity;
  };
  const host = new Hono<ServiceEnv>();
  host.use(limitBodies(tokens, settings));
  host.use(withFaults(faults));

  host.get("/frame", (c) => {
    // Only the listed page origins may show this page in a frame. The script below gets the same
    // list to check who sends it messages.
    c.header("Content-Security-Policy", `frame-ancestors ${settings.pageOrigins.join(" ")}`);
    return c.html(
      html`<!doctype html>
        <html lang="en">
          <meta charset="utf-8" />
          <title>Support</title>
          <body>
            <script>
              ${raw(frameScript(settings.pageOrigins))};
            </script>
          </body>
        </html>`,
    );
  });

  host.get("/widget/:appId", (c) => {
    return c.body(widgetScript(), 200, { "Content-Type": "text/javascript; charset=utf-8" });
  });

  // An open messenger may wait for its answer all day, so it gets a new token each time.
  host.get("/conversations", async (c) => {
    const userId = await userOf(c);
    // Without `after` this is -1, below even the 0 that stands for no messages, so a first request
    // is answered at once.
    const lastKnown = Number(c.req.query("after") ?? -1);
    await supportConversations.untilNewer(userId, lastKnown, patienceMs);
    // Read after the wait, so that the new message is included. When the wait runs out, the
    // unchanged conversations go out with a new token.
    const conversations = supportConversations.of(userId);
    return c.json({ conversations, token: await signForMessenger(tokens, userId) });
  });

  host.post("/conversations", answerOnce(clock), async (c) => {
    const userId = await userOf(c);
    const { text } = await readBody(c, written);
    return c.json({ id: supportConversations.begin(userId, text) });
  });

  // The pattern lets only digits through, so the id is a number. Whether the conversation belongs
  // to the user is checked in `continue`.
  return host.post("/conversations/:id{\\d+}", answerOnce(clock), async (c) => {
    const userId = await userOf(c);
    const { text } = await readBody(c, written);
    const id = Number(c.req.param("id"));
    supportConversations.continue(userId, id, text);
    return c.json({ id });
  });
}
