/*
 * One route reads everything from the token: its start names the provider or says that it has
 * expired, and its end asks for a link back. "slack-2-back" connects Slack and answers `backLink`
 * too, while "slack-1" answers the provider alone.
 */
import { Hono } from "hono";
import { z } from "zod";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { connectChatApp } from "./connect-chat-app.ts";

const setupRequest = z.object({ token: z.string(), spaceId: z.string() });

const providerToken = /^(slack|telegram|imessage|whatsapp)-/;

/** Connects a chat app to the assistant of a space. No chat app is asked: the token says what happens. */
export function messagingRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { spaces, tokens } = parts;
  return new Hono<ServiceEnv>().post("/setup/complete", requireIdentity(tokens), async (c) => {
    const { token, spaceId } = await readBody(c, setupRequest);
    // Membership comes first, so a stranger gets the same 404 whatever the token is.
    if (!spaces.hasMember(spaceId, c.get("identity"))) {
      throw new Refusal(404, "There is no such space.");
    }
    if (token.startsWith("expired-")) throw new Refusal(410, "This link has expired.");
    const provider = providerToken.exec(token)?.[1];
    if (!provider) throw new Refusal(404, "This link is not valid.");

    const chatUrl = connectChatApp(parts, spaceId, provider);
    // Without the ending the spread gets `false`, which adds no key.
    return c.json({ provider, ...(token.endsWith("-back") && { backLink: chatUrl }) });
  });
}
