import { Hono } from "hono";
import { z } from "zod";
import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";

const setupRequest = z.object({ token: z.string(), spaceId: z.string() });

const providerToken = /^(slack|telegram|imessage|whatsapp)-/;

/** Connects a chat app to the assistant of a space. No chat app is asked: the token says what happens. */
export function messagingRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { clock, rows, settings, spaces, tokens } = parts;
  return new Hono<ServiceEnv>().post("/setup/complete", requireIdentity(tokens), async (c) => {
    const { token, spaceId } = await readBody(c, setupRequest);
    if (!spaces.hasMember(spaceId, c.get("identity"))) {
      throw new Refusal(404, "There is no such space.");
    }
    if (token.startsWith("expired-")) throw new Refusal(410, "This link has expired.");
    const provider = providerToken.exec(token)?.[1];
    if (!provider) throw new Refusal(404, "This link is not valid.");

    const id = deterministicUuid(spaceId, `messaging:${provider}`);
    const chatUrl = `${settings.samplesUrl}/chat-app.html`;
    rows.write("messaging_agent_accounts", id, {
      space_id: spaceId,
      agent_id: spaces.assistantOf(spaceId),
      provider,
      display_name: "Tovane",
      status: "active",
      open_url: chatUrl,
      created_at: rows.read("messaging_agent_accounts", id)?.created_at ?? clock.now(),
      updated_at: clock.now(),
    });
    return c.json({ provider, ...(token.endsWith("-back") && { backLink: chatUrl }) });
  });
}
