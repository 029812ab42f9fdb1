import type { MiddlewareHandler } from "hono";
import { bearerOf, identify } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

/**
 * As `requireIdentity`, for a route with `:spaceId` in its path. Who does not belong to the space does
 * not learn that there is one.
 */
export function requireMember(
  { spaces, tokens }: Pick<ServiceParts, "spaces" | "tokens">,
  tokenOf = bearerOf,
  refusal = "There is no such space.",
): MiddlewareHandler<ServiceEnv> {
  return async (c, next) => {
    const { spaceOfKey } = c.var;
    if (spaceOfKey && spaceOfKey === c.req.param("spaceId")) return next();
    await identify(c, tokens, tokenOf(c));
    const [spaceId, identity] = [c.req.param("spaceId") ?? "", c.get("identity")];
    if (!spaces.hasMember(spaceId, identity)) throw new Refusal(404, refusal);
    // Else whoever is sent away could still end an upload, or have a long command run on.
    const stopWatching = spaces.onLoss(spaceId, identity, () => c.env?.incoming?.socket.destroy());
    try {
      await next();
    } finally {
      stopWatching();
    }
  };
}

/** With a computer's token an agent could loosen what binds it, or let others into the space. */
export function refuseComputers({ users }: Pick<ServiceParts, "users">, identity: string): void {
  if (!users.byId(identity)) throw forPeople();
}

export function forPeople(): Refusal {
  return new Refusal(403, "This is for people, not for computers.");
}

/** Stands behind `requireMember`. */
export function requirePerson(parts: Pick<ServiceParts, "users">): MiddlewareHandler<ServiceEnv> {
  return (c, next) => {
    refuseComputers(parts, c.get("identity"));
    return next();
  };
}
