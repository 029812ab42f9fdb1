import { createHash } from "node:crypto";
import { Hono } from "hono";
import { z } from "zod";
import { uuidOfSha1 } from "#shared/sync/deterministic-uuid.ts";
import { askingUser, requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "./require-member.ts";

const newSpace = z.object({
  name: z.string().trim(),
  identifier: z.string().optional(),
  userId: z.string(),
  /** The same for each repetition of a request, as browsers send them when an answer is lost. */
  requestId: z.uuid().optional(),
});

/** How spaces begin and end. Their names and logos change through sync. */
export function spaceRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { settings, spaces, tokens, users } = parts;
  const canCreate = () => spaces.count < settings.maxSpaces;

  return new Hono<ServiceEnv>()
    .get("/capacity", requireIdentity(tokens), (c) => c.json({ canCreate: canCreate() }))
    .post("/", requireIdentity(tokens), async (c) => {
      const { name, identifier, userId, requestId } = await readBody(c, newSpace);
      if (userId !== askingUser(c, users).id) {
        throw new Refusal(403, "You can create spaces only for yourself.");
      }
      const spaceId = requestId && spaceIdFor(userId, requestId);
      const made = spaceId && spaces.find(spaceId);
      if (made) return c.json(made);
      if (!name) throw new Refusal(400, "A space needs a name.");
      if (!canCreate()) throw new Refusal(403, "There is no room for another space right now.");
      return c.json(spaces.create(userId, name, identifier, spaceId));
    })
    .delete("/:spaceId", requireMember(parts), (c) => {
      const spaceId = c.req.param("spaceId");
      if (spaces.roleOf(spaceId, c.get("identity")) !== "admin") {
        throw new Refusal(403, "Only an admin can delete this space.");
      }
      spaces.delete(spaceId);
      return c.json({});
    });
}

/** Of both, so that nobody can ask for the space of another. */
function spaceIdFor(userId: string, requestId: string): string {
  return uuidOfSha1(createHash("sha1").update(`new-space|${userId}|${requestId}`).digest());
}
