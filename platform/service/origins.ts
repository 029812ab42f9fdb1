import type { MiddlewareHandler } from "hono";
import { cors } from "hono/cors";
import { Refusal } from "./refusal.ts";

/** Whoever reads these answers can sign in as anybody. */
const localOnly = /^\/(dev|fake-providers)\//;

/** Lets the client's pages read the API's answers when they come from another origin. */
export function allowPageOrigins(origins: string[]): MiddlewareHandler {
  const allow = cors({ origin: origins, exposeHeaders: ["*"], maxAge: 7_200 });
  return (c, next) => {
    const isAllowed = origins.includes(c.req.header("Origin") ?? "") && !localOnly.test(c.req.path);
    return isAllowed ? allow(c, next) : next();
  };
}

/**
 * Other web sites can reach this machine too: by a name of their own that leads to it, or by requests
 * from their pages. Neither gets an answer.
 */
export const refuseForeigners: MiddlewareHandler = (c, next) => {
  const host = c.req.header("Host") ?? "";
  const origin = c.req.header("Origin");
  const isLocal = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/.test(host);
  if (isLocal && (!origin || origin === `http://${host}`)) return next();
  throw new Refusal(403, "This is for pages of this machine only.");
};
