import { type Context, Hono } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../../env.ts";
import type { ServiceParts } from "../../parts.ts";
import { readBody } from "../../refusal.ts";
import { requireMember } from "../../spaces/require-member.ts";
import type { CheckoutStatus } from "./checkout-status.ts";

const commitRequest = z.object({
  message: z.string().trim().min(1),
  files: z.array(z.string().min(1)).optional(),
  push: z.boolean().optional(),
});

const switchRequest = z.object({ branch: z.string().min(1) });

/** What members do with the repositories of their space. */
export function checkoutRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { checkouts } = parts;
  const member = requireMember(parts);
  const addressOf = (c: Context<ServiceEnv>) => {
    const { spaceId = "", itemId = "" } = c.req.param();
    return { spaceId, itemId, userId: c.get("identity") };
  };

  return new Hono<ServiceEnv>()
    .basePath("/:spaceId/git/:itemId")
    .get("/status", member, async (c) => {
      const asksRemote = c.req.query("fetch") === "1";
      const address = addressOf(c);
      return c.json(
        answerOf(await (asksRemote ? checkouts.fetch(address) : checkouts.status(address))),
      );
    })
    .post("/pull", member, async (c) => c.json(await checkouts.pull(addressOf(c))))
    .post("/push", member, async (c) => {
      await checkouts.push(addressOf(c));
      return c.json({});
    })
    .post("/commit", member, async (c) => {
      await checkouts.commit(addressOf(c), await readBody(c, commitRequest));
      return c.json({});
    })
    .post("/commit-merge", member, async (c) => {
      await checkouts.commitMerge(addressOf(c));
      return c.json({});
    })
    .post("/abort-merge", member, async (c) => {
      await checkouts.abortMerge(addressOf(c));
      return c.json({});
    })
    .post("/switch", member, async (c) => {
      const { branch } = await readBody(c, switchRequest);
      await checkouts.switchTo(addressOf(c), branch);
      return c.json({});
    });
}

function answerOf({ distance, files }: CheckoutStatus) {
  return {
    ahead: distance?.ahead ?? 0,
    behind: distance?.behind ?? 0,
    files: files.map(({ oldPath, isStaged, ...file }) => file),
  };
}
