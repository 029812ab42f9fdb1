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

/** Stands behind `requireMember`: with a computer's token an agent could loosen what binds it. */
export function requirePerson({
  users,
}: Pick<ServiceParts, "users">): MiddlewareHandler<ServiceEnv> {
  return (c, next) => {
    if (users.byId(c.get("identity"))) return next();
    throw new Refusal(403, "This is for people, not for computers.");
  };
}
