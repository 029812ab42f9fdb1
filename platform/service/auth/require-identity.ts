import type { MiddlewareHandler } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { Tokens } from "./tokens.ts";

/** Lets only requests through that carry a valid API token; `identity` is then whose it is. */
export function requireIdentity(tokens: Tokens): MiddlewareHandler<ServiceEnv> {
  return async (c, next) => {
    const [, token] = /^Bearer (.+)$/i.exec(c.req.header("Authorization") ?? "") ?? [];
    const claims = token ? await tokens.verify(token) : null;
    if (!claims) return c.json({ error: "This needs a valid API token." }, 401);
    c.set("identity", claims.identity);
    return next();
  };
}
