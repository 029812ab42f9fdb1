import type { MiddlewareHandler } from "hono";
import { bearerOf, identify } from "./auth/require-identity.ts";
import type { Tokens } from "./auth/tokens.ts";
import type { ServiceEnv } from "./env.ts";
import { Refusal } from "./refusal.ts";

/** Requests are read into memory whole, with the files that they bring. */
const largestRequest = 256 * 2 ** 20;

/** Without a valid token there is only signing in. */
const largestAnonymousRequest = 2 ** 20;

/** Refuses a request that is too large before it is read. Node lets none grow beyond its announced length. */
export function limitBodies(tokens: Tokens): MiddlewareHandler<ServiceEnv> {
  return async (c, next) => {
    if (c.req.header("Transfer-Encoding")) {
      throw new Refusal(411, "A request must say how long it is.");
    }
    const length = Number(c.req.header("Content-Length") ?? 0);
    if (length <= largestAnonymousRequest) return next();
    // Anybody can write a header. A token that has just run out is told from a request that is too large.
    const isNamed = Boolean(c.req.header("Authorization"));
    if (isNamed) await identify(c, tokens, bearerOf(c));
    if (isNamed && length <= largestRequest) return next();
    throw new Refusal(413, "This is larger than the service takes.");
  };
}
