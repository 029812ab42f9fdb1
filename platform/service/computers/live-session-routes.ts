import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";

/** Live desktops, which all show one static page. A played call may name any, so each lives until it is ended. */
export function liveSessionRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { database, settings } = parts;
  const member = requireMember(parts);
  const recordOf = (sessionId: string) => ({
    sessionId,
    url: `${settings.samplesUrl}/desktop.html`,
    protocol: "iframe",
    display: ":0",
    name: "Desktop",
    username: "agent",
    canClose: true,
  });

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/computers/:computerId/live-sessions")
    .post("/", member, (c) => c.json(recordOf(randomUUID())))
    .get("/:sessionId", member, (c) => {
      const { spaceId, sessionId } = c.req.param();
      const sql = "SELECT 1 FROM ended_live_sessions WHERE space_id = ? AND id = ?";
      if (database.all(sql, [spaceId, sessionId]).length > 0) {
        throw new Refusal(404, "This live session has ended.");
      }
      return c.json(recordOf(sessionId));
    })
    .delete("/:sessionId", member, (c) => {
      const { spaceId, sessionId } = c.req.param();
      database.run("INSERT OR IGNORE INTO ended_live_sessions VALUES (?, ?)", [spaceId, sessionId]);
      return c.json(recordOf(sessionId));
    });
}
