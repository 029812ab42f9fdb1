import { Hono } from "hono";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import type { KnownModel } from "./known-model.ts";
import { autoModel } from "./models.ts";
import { playedModels } from "./played-models.ts";

/** The models that clients may offer; the same for every space. */
export function modelRoutes({ models, tokens }: ServiceParts): Hono<ServiceEnv> {
  return new Hono<ServiceEnv>().get("/", requireIdentity(tokens), async (c) => {
    if (!models) return c.json({ models: playedModels });
    const listed = (await models.list()).map(offeredModel);
    return c.json({ models: [{ id: autoModel, provider: "tovane" }, ...listed] });
  });
}

/** As clients name a model. Their lists are sorted by the maker, which stands before the slash if there is one. */
function offeredModel({ id, name, description, contextWindow, takesEffort }: KnownModel) {
  return {
    id,
    name,
    description,
    contextWindow,
    provider: id.includes("/") ? id.split("/")[0] : "local",
    ...(takesEffort && { effortOptions: ["low", "medium", "high"], defaultEffort: "medium" }),
  };
}
