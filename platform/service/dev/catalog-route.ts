import { Hono } from "hono";
import { z } from "zod";
import type { AppCatalog } from "../catalog/app-catalog.ts";
import type { ServiceEnv } from "../env.ts";
import { readBody } from "../refusal.ts";

const column = z.union([z.string(), z.number(), z.null(), z.record(z.string(), z.unknown())]);

const entries = z.array(z.object({ slug: z.string(), id: z.string().optional() }).catchall(column));

/** Adds apps and connectors to the catalogue, or changes those that are there. */
export function catalogRoute(catalog: AppCatalog): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().post("/catalog", async (c) => {
    catalog.put(await readBody(c, entries));
    return c.json({ ok: true });
  });
}
