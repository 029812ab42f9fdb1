import type { MiddlewareHandler } from "hono";
import { bearerOf } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { apiKeyPrefix } from "./api-keys.ts";

/** An API key reads the files of its space. `requireMember` lets it pass there; this keeps it from all else. */
export function limitApiKeys({ apiKeys }: ServiceParts): MiddlewareHandler<ServiceEnv> {
  return (c, next) => {
    const key = bearerOf(c);
    if (!key.startsWith(apiKeyPrefix)) return next();
    const spaceId = apiKeys.spaceOpenedBy(key);
    if (!spaceId) throw new Refusal(401, "This API key does not hold, or not any more.");
    const files = `/spaces/${spaceId}/fs`;
    if (c.req.method !== "GET" || !`${c.req.path}/`.startsWith(`${files}/`)) {
      throw new Refusal(403, "An API key reads the files of its space, and does nothing else.");
    }
    c.set("spaceOfKey", spaceId);
    return next();
  };
}
