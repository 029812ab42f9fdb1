import { Hono } from "hono";
import { z } from "zod";
import { askingUser, requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "./require-member.ts";

const newSpace = z.object({
  name: z.string().trim(),
  identifier: z.string().optional(),
  userId: z.string(),
});

/** How spaces begin and end. Their names and logos change through sync. */
export function spaceRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { settings, spaces, tokens, users } = parts;
  const canCreate = () => spaces.count < settings.maxSpaces;

  return new Hono<ServiceEnv>()
    .get("/capacity", requireIdentity(tokens), (c) => c.json({ canCreate: canCreate() }))
    .post("/", requireIdentity(tokens), async (c) => {
      const { name, identifier, userId } = await readBody(c, newSpace);
      if (userId !== askingUser(c, users).id) {
        throw new Refusal(403, "You can create spaces only for yourself.");
      }
      if (!name) throw new Refusal(400, "A space needs a name.");
      if (!canCreate()) throw new Refusal(403, "There is no room for another space right now.");
      return c.json(spaces.create(userId, name, identifier));
    })
    .delete("/:spaceId", requireMember(parts), (c) => {
      const spaceId = c.req.param("spaceId");
      if (!spaces.hasAdmin(spaceId, c.get("identity"))) {
        throw new Refusal(403, "Only an admin can delete this space.");
      }
      spaces.delete(spaceId);
      return c.json({});
    });
}
