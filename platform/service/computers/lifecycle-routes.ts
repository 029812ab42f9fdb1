import { type Context, Hono } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { refuseOutsiders } from "./reach.ts";
import { computerOf } from "./refusals.ts";

const creation = z.object({ type: z.literal("vorn-sandbox") });

/** Makes the computers of a space, and starts and ends them. */
export function lifecycleRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { cloudComputers, hostedComputers, settings } = parts;
  const member = requireMember(parts);

  /** The computer that a request names, which the service runs. */
  const hostedOf = async (c: Context<ServiceEnv>) => {
    await refuseOutsiders(settings.computers, c);
    const { spaceId = "", computerId = "" } = c.req.param();
    if (!computerOf(parts, spaceId, computerId)) {
      throw new Refusal(404, "There is no such computer in this space.");
    }
    if (!hostedComputers.has(computerId)) {
      throw new Refusal(409, "Only its user can start and stop this computer.");
    }
    return computerId;
  };

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/computers")
    .post("/create", member, async (c) => {
      await refuseOutsiders(settings.computers, c);
      await readBody(c, creation);
      return c.json({ computerId: cloudComputers.create(c.req.param("spaceId")) });
    })
    .post("/:computerId/wake", member, async (c) => {
      await cloudComputers.wake(await hostedOf(c));
      return c.json({});
    })
    .post("/:computerId/stop", member, async (c) => {
      await cloudComputers.stop(await hostedOf(c));
      return c.json({});
    })
    .post("/:computerId/repair", member, async (c) => {
      await cloudComputers.repair(await hostedOf(c));
      return c.json({});
    });
}
