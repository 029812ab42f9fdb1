import { Hono } from "hono";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import models from "./models.json" with { type: "json" };

/** The models that clients may offer; the same for every space. */
export function modelRoutes({ tokens }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().get("/", requireIdentity(tokens), (c) => c.json({ models }));
}
