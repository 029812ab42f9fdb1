/*
 * Turns requests about members and invitations into calls of `members`, which decides and writes.
 * One guard stands before the routes of a space and lets only its admins through. Accepting has a
 * router of its own, because whoever accepts is not a member yet and could not pass that guard.
 */
import { Hono } from "hono";
import { z } from "zod";
import { memberRoles } from "#shared/types/member.ts";
import { askingUser, requireIdentity } from "../auth/require-identity.ts";
import { emailAddress } from "../auth/users.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember, requirePerson } from "./require-member.ts";

const role = z.enum(memberRoles, "A role is “admin” or “member”.");
const membership = z.object({ role });
const invitation = z.object({ email: emailAddress, role });

/** How admins invite people to a space, and send them away. */
export function memberRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { members, spaces } = parts;
  const routes = new Hono<ServiceEnv>();

  // Handlers run in the order they are added, so this must come before the routes. The optional id
  // lets one pattern cover both the list and a single entry.
  for (const path of ["/:spaceId/invitations/:id?", "/:spaceId/members/:id?"]) {
    // `requireMember` goes first, as it finds the identity that the other two checks read.
    // Strangers get 404, computers and plain members 403.
    routes.use(path, requireMember(parts), requirePerson(parts), (c, next) => {
      if (spaces.roleOf(c.req.param("spaceId") ?? "", c.get("identity")) === "admin") return next();
      throw new Refusal(403, "Only an admin can manage the members of this space.");
    });
  }

  return routes
    .post("/:spaceId/invitations", async (c) => {
      const { email, role } = await readBody(c, invitation, "Enter a valid email address");
      return c.json({ id: members.invite(c.req.param("spaceId"), c.get("identity"), email, role) });
    })
    .delete("/:spaceId/invitations/:id", (c) => {
      members.revoke(c.req.param("spaceId"), c.req.param("id"));
      return c.json({});
    })
    .get("/:spaceId/members", (c) => {
      return c.json({ members: members.addresses(c.req.param("spaceId")) });
    })
    .patch("/:spaceId/members/:id", async (c) => {
      const { spaceId, id } = c.req.param();
      // The body is read before `changeRole` is called, so an invalid role is refused before the
      // membership is looked up.
      members.changeRole(spaceId, c.get("identity"), id, (await readBody(c, membership)).role);
      return c.json({});
    })
    .delete("/:spaceId/members/:id", (c) => {
      members.remove(c.req.param("spaceId"), c.get("identity"), c.req.param("id"));
      return c.json({});
    });
}

/** By now every page asks when its user has signed in. */
export function invitationRoutes({ members, tokens, users }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().post("/accept", requireIdentity(tokens), (c) => {
    return c.json({ accepted: members.accept(askingUser(c, users)) });
  });
}
