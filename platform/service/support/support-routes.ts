import { Hono } from "hono";
import { z } from "zod";
import { askingUser, requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";

const report = z.object({ message: z.string().trim().min(1) });

/** Hands a user's report to whoever runs the service. */
export function supportRoutes({ print, tokens, users }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().post("/report", requireIdentity(tokens), async (c) => {
    const { message } = await readBody(c, report);
    // One line, so that no report can pass for other output or steer the terminal.
    print(`report from ${askingUser(c, users).email}: ${message.replace(/\p{Cc}+/gu, " ")}`);
    return c.json({ conversationId: crypto.randomUUID() });
  });
}
