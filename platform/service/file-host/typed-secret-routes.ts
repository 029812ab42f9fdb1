import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { z } from "zod";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";

/** The page of a preview gets references to what was typed into its secret fields. Nobody asks for that yet, so it is not kept. */
export function previewSecretRoutes({ tokens }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().post("/secrets", requireIdentity(tokens), async (c) => {
    const body = await readBody(c, z.object({ secrets: z.record(z.string(), z.string()) }));
    const fields = Object.keys(body.secrets);
    return c.json(Object.fromEntries(fields.map((field) => [field, { secretId: randomUUID() }])));
  });
}
