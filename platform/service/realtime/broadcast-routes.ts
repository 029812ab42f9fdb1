import { Hono } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { requireMember } from "../spaces/require-member.ts";

export function broadcastRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  // A browser sends no headers of a page's choice with an event stream.
  const member = requireMember(parts, (c) => c.req.query("token") ?? "");

  return new Hono<ServiceEnv>().get("/:spaceId/broadcast/subscribe", member, (c) => {
    const claims = { identity: c.get("identity"), expiresAt: c.get("tokenExpiresAt") };
    const { body, end } = parts.broadcasts.open(claims, c.req.param("spaceId"), c.req.path);
    // Nobody cancels a body that was never read.
    if (c.env?.outgoing.destroyed) end();
    c.env?.outgoing.once("close", end);
    return c.body(body, 200, { "Content-Type": "text/event-stream", "Cache-Control": "no-store" });
  });
}
