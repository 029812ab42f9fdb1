import type { Context, MiddlewareHandler } from "hono";
import type { ServiceEnv } from "../env.ts";
import { Refusal } from "../refusal.ts";
import type { Tokens } from "./tokens.ts";
import type { User, Users } from "./users.ts";

/** The token that a request carries; empty without one. */
export function bearerOf(c: Context): string {
  return /^Bearer (.+)$/i.exec(c.req.header("Authorization") ?? "")?.[1] ?? "";
}

/** Whose API token this is; a false or expired one is refused. */
export async function identityOf(tokens: Tokens, token: string): Promise<string> {
  const claims = await tokens.verify(token);
  if (!claims) throw new Refusal(401, "This needs a valid API token.");
  return claims.identity;
}

/** Lets only requests through that carry a valid API token; `identity` is then whose it is. */
export function requireIdentity(tokens: Tokens): MiddlewareHandler<ServiceEnv> {
  return async (c, next) => {
    c.set("identity", await identityOf(tokens, bearerOf(c)));
    return next();
  };
}

/** The user who asks. An API token outlasts a deleted account by some minutes. */
export function askingUser(c: Context<ServiceEnv>, users: Users): User {
  const user = users.byId(c.get("identity"));
  if (!user) throw new Refusal(401, "This account does not exist any more.");
  return user;
}
