import { type Context, Hono, type MiddlewareHandler } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { refuseOutsiders } from "./reach.ts";
import { computerOf } from "./refusals.ts";

const creation = z.object({ type: z.literal("vorn-sandbox") });

const addition = z.object({ label: z.string().trim().min(1) });

/** Makes the computers of a space, and starts, ends and unlinks them. */
export function lifecycleRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { cloudComputers, computerLifecycle, hostedComputers, remoteComputers, settings } = parts;
  const member = requireMember(parts);
  const local: MiddlewareHandler<ServiceEnv> = async (c, next) => {
    await refuseOutsiders(settings.computers, c);
    return next();
  };

  const idOf = (c: Context<ServiceEnv>) => {
    const { spaceId = "", computerId = "" } = c.req.param();
    if (computerOf(parts, spaceId, computerId)) return computerId;
    throw new Refusal(404, "There is no such computer in this space.");
  };
  const hostedOf = (c: Context<ServiceEnv>) => {
    if (hostedComputers.has(idOf(c))) return idOf(c);
    throw new Refusal(409, "Only its user can start and stop this computer.");
  };

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/computers")
    .post("/create", member, local, async (c) => {
      await readBody(c, creation);
      return c.json({ computerId: cloudComputers.create(c.req.param("spaceId")) });
    })
    .post("/add-remote", member, local, async (c) => {
      const { label } = await readBody(c, addition);
      return c.json({ computerId: remoteComputers.add(c.req.param("spaceId"), label) });
    })
    .post("/:computerId/wake", member, local, async (c) => {
      await computerLifecycle.wake(hostedOf(c));
      return c.json({});
    })
    .post("/:computerId/stop", member, local, async (c) => {
      await computerLifecycle.stop(hostedOf(c));
      return c.json({});
    })
    .post("/:computerId/repair", member, local, async (c) => {
      await computerLifecycle.repair(idOf(c));
      return c.json({});
    })
    .post("/:computerId/unlink", member, local, async (c) => {
      await computerLifecycle.unlink(idOf(c));
      return c.json({});
    });
}
