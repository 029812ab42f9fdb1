import { Hono } from "hono";
import { z } from "zod";
import { askingUser, requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";
import { signForMessenger } from "./messenger-host.ts";

const report = z.object({ message: z.string().trim().min(1) });

/** Takes what users report, and lets them into the messenger in which the answer comes. */
export function supportRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { print, supportConversations, tokens, users } = parts;
  const signedIn = requireIdentity(tokens);
  return new Hono<ServiceEnv>()
    .post("/report", signedIn, async (c) => {
      const { message } = await readBody(c, report);
      const { id, email } = askingUser(c, users);
      // One line, so that no report can pass for other output or steer the terminal.
      print(`report from ${email}: ${message.replace(/\p{Cc}+/gu, " ")}`);
      return c.json({ conversationId: String(supportConversations.begin(id, message)) });
    })
    .get("/messenger-jwt", signedIn, async (c) => {
      return c.json({ token: await signForMessenger(tokens, askingUser(c, users).id) });
    });
}
