import { type Context, Hono } from "hono";
import { z } from "zod";
import { answerOnce } from "../answer-once.ts";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { parseBody, Refusal, readBody } from "../refusal.ts";
import { requirePerson } from "../spaces/require-member.ts";

const inSpace = z.object({ spaceId: z.string() });
const newKey = inSpace.extend({ name: z.string().trim().min(1) });

/** How members make, copy and end the API keys of a space. */
export function apiKeyRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { apiKeys, clock, spaces, tokens } = parts;
  const requireSpace = (c: Context<ServiceEnv>, { spaceId }: { spaceId: string }) => {
    if (spaces.hasMember(spaceId, c.get("identity"))) return spaceId;
    throw new Refusal(404, "There is no such space.");
  };
  const spaceIn = async (c: Context<ServiceEnv>) => requireSpace(c, await readBody(c, inSpace));

  return new Hono<ServiceEnv>()
    .use(requireIdentity(tokens), requirePerson(parts))
    .post("/", answerOnce(clock), async (c) => {
      const asked = await readBody(c, newKey, "An API key needs a name.");
      return c.json({ id: apiKeys.create(requireSpace(c, asked), c.get("identity"), asked.name) });
    })
    .post("/:id/:change{activate|deactivate}", async (c) => {
      const { id, change } = c.req.param();
      apiKeys.setActive(await spaceIn(c), id, change === "activate");
      return c.json({});
    })
    .delete("/:id", async (c) => {
      apiKeys.delete(await spaceIn(c), c.req.param("id"));
      return c.json({});
    })
    .get("/:id/plaintext", (c) => {
      const spaceId = requireSpace(c, parseBody(inSpace, c.req.query()));
      c.header("Cache-Control", "no-store");
      return c.json({ key: apiKeys.reveal(spaceId, c.req.param("id")) });
    });
}
