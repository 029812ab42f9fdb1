import { randomUUID } from "node:crypto";
import { type Context, Hono } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { officeId } from "./hosted/office.ts";
import { refuseOutsiders } from "./reach.ts";
import { requestedComputer } from "./refusals.ts";
import { sessionHasEnded } from "./screens/live-desktops.ts";

/**
 * Live desktops. Those of cloud computers show a screen. All others show one static page, and since a played call makes
 * up its session, each of them lives until it is ended.
 */
export function liveSessionRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { database, liveDesktops, settings } = parts;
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

  /** The id of a computer that shows a screen to this caller; null for one that has the static page. */
  const screenOf = async (c: Context<ServiceEnv>) => {
    // Scripts name it also where the space does not have it yet.
    if (c.req.param("computerId") === officeId) return null;
    const computerId = requestedComputer(parts, c);
    if (!liveDesktops.serves(computerId)) return null;
    await refuseOutsiders(settings.computers, c);
    return computerId;
  };

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/computers/:computerId/live-sessions")
    .post("/", member, async (c) => {
      const computerId = await screenOf(c);
      if (!computerId) return c.json(recordOf(randomUUID()));
      return c.json(await liveDesktops.create(c.req.param("spaceId"), computerId));
    })
    .get("/:sessionId", member, async (c) => {
      const { spaceId, sessionId } = c.req.param();
      if (await screenOf(c)) return c.json(liveDesktops.read(spaceId, sessionId));
      const sql = "SELECT 1 FROM ended_live_sessions WHERE space_id = ? AND id = ?";
      if (database.all(sql, [spaceId, sessionId]).length > 0) {
        throw new Refusal(404, sessionHasEnded);
      }
      return c.json(recordOf(sessionId));
    })
    .delete("/:sessionId", member, async (c) => {
      const { spaceId, sessionId } = c.req.param();
      if (await screenOf(c)) {
        liveDesktops.end(spaceId, sessionId);
        return c.json({});
      }
      database.run("INSERT OR IGNORE INTO ended_live_sessions VALUES (?, ?)", [spaceId, sessionId]);
      return c.json(recordOf(sessionId));
    });
}
