import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { z } from "zod";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";

/** Takes what a user has typed into the secret fields of a previewed page. The page gets references to it. */
export function previewSecretRoutes({ tokens }: ServiceParts): Hono<ServiceEnv> {
  /** By their ids. Nothing asks for them yet, so they end with the process. */
  const secrets = new Map<string, { identity: string; value: string }>();

  return new Hono<ServiceEnv>().post("/secrets", requireIdentity(tokens), async (c) => {
    const body = await readBody(c, z.object({ secrets: z.record(z.string(), z.string()) }));
    const references = Object.entries(body.secrets).map(([field, value]) => {
      const secretId = randomUUID();
      secrets.set(secretId, { identity: c.get("identity"), value });
      return [field, { secretId }];
    });
    return c.json(Object.fromEntries(references));
  });
}
