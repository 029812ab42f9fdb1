import { type Context, Hono } from "hono";
import { z } from "zod";
import { answerOnce } from "../answer-once.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember, requirePerson } from "../spaces/require-member.ts";
import { withinReach } from "./reach.ts";
import { requestedComputer } from "./refusals.ts";

const creation = z.object({ type: z.literal("vorn-sandbox") });

const addition = z.object({ label: z.string().trim().min(1) });

/** Makes the computers of a space, and starts, ends and unlinks them. */
export function lifecycleRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { clock, cloudComputers, computerLifecycle, connectedComputers, hostedComputers } = parts;
  const { remoteComputers, settings } = parts;
  const member = requireMember(parts);
  const reach = withinReach(settings.computers);
  const once = answerOnce(clock);
  const idOf = (c: Context<ServiceEnv>) => requestedComputer(parts, c);
  const hostedOf = (c: Context<ServiceEnv>) => {
    if (hostedComputers.has(idOf(c))) return idOf(c);
    throw new Refusal(409, "Only its user can start and stop this computer.");
  };

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/computers")
    .post("/create", member, reach, once, async (c) => {
      await readBody(c, creation);
      return c.json({ computerId: cloudComputers.create(c.req.param("spaceId")) });
    })
    .post("/add-remote", member, requirePerson(parts), reach, once, async (c) => {
      const { label } = await readBody(c, addition);
      const { spaceId } = c.req.param();
      return c.json({ computerId: remoteComputers.add(spaceId, c.get("identity"), label) });
    })
    .post("/:computerId/wake", member, reach, async (c) => {
      await computerLifecycle.wake(hostedOf(c));
      return c.json({});
    })
    .post("/:computerId/stop", member, reach, async (c) => {
      await computerLifecycle.stop(hostedOf(c));
      return c.json({});
    })
    .post("/:computerId/repair", member, reach, async (c) => {
      const id = idOf(c);
      // Nobody else starts the program of a linked machine.
      const needsCommand = !connectedComputers.find(id) && remoteComputers.renew(id);
      if (!needsCommand) await computerLifecycle.repair(id);
      return c.json({ needsCommand });
    })
    .post("/:computerId/unlink", member, reach, async (c) => {
      await computerLifecycle.unlink(idOf(c));
      return c.json({});
    });
}
