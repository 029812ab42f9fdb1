import { Hono } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";

const reported = z
  .object({ computerId: z.string() })
  .catchall(z.union([z.string(), z.number(), z.null()]));

/** Has computers tell what they would not tell by themselves. */
export function computerReportRoutes({ computers }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().post("/computer", async (c) => {
    const { computerId, ...columns } = await readBody(c, reported);
    if (!computers.read(computerId)) throw new Refusal(404, "There is no such computer.");
    computers.write(computerId, columns);
    return c.json({ ok: true });
  });
}
