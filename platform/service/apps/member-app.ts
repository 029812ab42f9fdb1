import type { Context } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { findApp, type KnownApp } from "./known-app.ts";

export const appNotFound = "There is no such app.";

/** The app that a route names, for members of its space. Others do not learn that there is one. */
export function memberApp(
  parts: Pick<ServiceParts, "containers" | "rows" | "spaces">,
  c: Context<ServiceEnv>,
): KnownApp {
  const app = findApp(parts, c.req.param("itemId") ?? "");
  if (app && parts.spaces.hasMember(app.spaceId, c.get("identity"))) return app;
  throw new Refusal(404, appNotFound);
}
