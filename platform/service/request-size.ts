import type { MiddlewareHandler } from "hono";
import { Refusal } from "./refusal.ts";

/** Requests are read into memory whole, with the files that they bring. */
const largestRequest = 256 * 2 ** 20;

/** Without a token there is only signing in. */
const largestAnonymousRequest = 2 ** 20;

/** Refuses a request that is too large before it is read. Node lets none grow beyond its announced length. */
export const limitBodies: MiddlewareHandler = (c, next) => {
  if (c.req.header("Transfer-Encoding")) {
    throw new Refusal(411, "A request must say how long it is.");
  }
  const limit = c.req.header("Authorization") ? largestRequest : largestAnonymousRequest;
  if (Number(c.req.header("Content-Length") ?? 0) <= limit) return next();
  throw new Refusal(413, "This is larger than the service takes.");
};
