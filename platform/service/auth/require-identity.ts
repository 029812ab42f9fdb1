import type { Context, MiddlewareHandler } from "hono";
import type { ServiceEnv } from "../env.ts";
import { Refusal } from "../refusal.ts";
import type { Tokens } from "./tokens.ts";
import type { User, Users } from "./users.ts";

/** The token that a request carries; empty without one. */
export function bearerOf(c: Context): string {
  return /^Bearer (.+)$/i.exec(c.req.header("Authorization") ?? "")?.[1] ?? "";
}

/** Notes in the request whose API token this is; a false or expired one is refused. */
export async function identify(c: Context<ServiceEnv>, tokens: Tokens, token: string) {
  const claims = await tokens.verify(token);
  if (!claims) throw new Refusal(401, "This needs a valid API token.");
  c.set("identity", claims.identity);
  c.set("tokenExpiresAt", claims.expiresAt);
}

/** Lets only requests through that carry a valid API token; `identity` is then whose it is. */
export function requireIdentity(tokens: Tokens): MiddlewareHandler<ServiceEnv> {
  return async (c, next) => {
    await identify(c, tokens, bearerOf(c));
    return next();
  };
}

/** The user who asks. An API token outlasts a deleted account by some minutes. */
export function askingUser(c: Context<ServiceEnv>, users: Users): User {
  const user = users.byId(c.get("identity"));
  if (!user) throw new Refusal(401, "This account does not exist any more.");
  return user;
}
