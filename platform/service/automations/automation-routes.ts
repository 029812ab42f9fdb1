import { Hono } from "hono";
import { z } from "zod";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";

const workScanRequest = z.object({ spaceId: z.string(), runNow: z.boolean() });

/** The work scan is accepted and never runs: there are no tools here to look through. */
export function automationRoutes({ spaces, tokens }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().post("/work-scan", requireIdentity(tokens), async (c) => {
    const { spaceId } = await readBody(c, workScanRequest);
    if (!spaces.hasMember(spaceId, c.get("identity"))) {
      throw new Refusal(404, "There is no such space.");
    }
    return c.json({});
  });
}
