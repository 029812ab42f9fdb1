import { type Context, Hono } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { endShell, reconcileShells } from "./computer-shells.ts";
import { updateKinds } from "./computer-updates.ts";
import { machineStats } from "./machine-stats.ts";
import { withinReach } from "./reach.ts";
import { requestedComputer } from "./refusals.ts";

const update = z.object({ kind: z.enum(updateKinds) });

const settingsChange = z.object({ desktop_enabled: z.boolean() });

/** What members see and change of a computer that runs. */
export function maintenanceRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { computerUpdates, computers, dataFolder, settings } = parts;
  const member = requireMember(parts);
  const reach = withinReach(settings.computers);
  const idOf = (c: Context<ServiceEnv>) => requestedComputer(parts, c);

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/computers")
    .delete("/terminals/:sessionId", member, reach, async (c) => {
      const { spaceId, sessionId } = c.req.param();
      await endShell(parts, spaceId, sessionId, c.get("identity"));
      return c.json({});
    })
    .patch("/:computerId", member, reach, async (c) => {
      const { desktop_enabled } = await readBody(c, settingsChange);
      computers.tell(idOf(c), { desktop_enabled: Number(desktop_enabled) });
      return c.json({});
    })
    .get("/:computerId/stats", member, reach, async (c) => {
      idOf(c);
      return c.json(await machineStats(dataFolder));
    })
    .post("/:computerId/check-updates", member, reach, async (c) => {
      const { kind } = await readBody(c, update);
      return c.json({ result: { state: await computerUpdates.check(idOf(c), kind) } });
    })
    .post("/:computerId/ensure-latest", member, reach, async (c) => {
      const { kind } = await readBody(c, update);
      return c.json({ result: { state: await computerUpdates.ensureLatest(idOf(c), kind) } });
    })
    .post("/:computerId/terminals/reconcile", member, reach, async (c) => {
      return c.json({ summary: await reconcileShells(parts, c.req.param("spaceId"), idOf(c)) });
    });
}
