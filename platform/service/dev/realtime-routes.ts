import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { z } from "zod";
import { broadcastEvents } from "#shared/types/realtime.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";

const toolCall = z.object({
  spaceId: z.string(),
  computerId: z.string(),
  toolName: z.string().min(1),
  input: z.record(z.string(), z.unknown()).default({}),
});

const pushedEvent = z.object({
  spaceId: z.string(),
  event: z.enum(broadcastEvents),
  payload: z.unknown().default({}),
});

/** Sends pages by hand what agents, computers and the drive would send them. */
export function realtimeRoutes({
  agentBrowsers,
  broadcasts,
  tools,
}: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>()
    .post("/tool", async (c) => {
      const { spaceId, computerId, ...call } = await readBody(c, toolCall);
      const request = { ...call, toolCallId: randomUUID(), context: { source: "api" as const } };
      const userId = tools.userOf(spaceId, computerId);
      if (call.toolName !== "browser" || !userId)
        return c.json(await tools.call(spaceId, computerId, request));
      const input = { computerId, ...call.input };
      return c.json(await agentBrowsers.call({ spaceId, userId }, { ...request, input }));
    })
    .post("/push", async (c) => {
      const { spaceId, event, payload } = await readBody(c, pushedEvent);
      broadcasts.push(spaceId, event, payload);
      return c.json({ ok: true });
    });
}
