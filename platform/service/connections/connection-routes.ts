import { Hono } from "hono";
import { z } from "zod";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { ProviderPages } from "../provider-pages.ts";
import { Refusal, readBody } from "../refusal.ts";
import { requireMember } from "../spaces/require-member.ts";
import { type AccountPlace, ConnectedAccounts } from "./connected-accounts.ts";
import { identityIn, readForm } from "./filled-form.ts";
import { type AccountPage, outsidePage } from "./outside-page.ts";

const newAccount = z.object({ installationId: z.string() });

const filledForm = z.object({ definitionId: z.string(), values: z.record(z.string(), z.string()) });

const pagePath = "/fake-providers/connections";

/** How the accounts of a space are connected and disconnected. */
export function connectionRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const accounts = new ConnectedAccounts(parts);
  const pages = new ProviderPages<AccountPage>(parts);
  const closeFor = (id: string, spaceId: string) => {
    for (const key of pages.keysOf((page) => page.id === id && page.spaceId === spaceId)) {
      pages.close(key);
    }
  };

  const redirect = (place: AccountPlace, values: Record<string, string>, serviceUrl: string) => {
    // The page that was opened last for an account is the one that holds.
    closeFor(place.id, place.spaceId);
    const { key, expiresAt } = pages.open({ ...place, values });
    const url = new URL(`${pagePath}/${key}`, serviceUrl).href;
    return { type: "redirect", url, expiresAt: new Date(expiresAt).toISOString() };
  };
  const begin = (place: AccountPlace, serviceUrl: string) => {
    const { title, setup } = accounts.connectorFor(place);
    const installationId = place.id;
    switch (setup?.type) {
      case "form":
      case "form-page":
        return { type: "form", installationId };
      case "page":
        return { installationId, ...redirect(place, {}, serviceUrl) };
      case "none":
        accounts.connect(place, { displayName: title, descriptor: "" }, null);
        return { type: "complete" };
      default:
        throw new Refusal(409, `${title} does not say how it is connected.`);
    }
  };

  const routes = new Hono<ServiceEnv>().basePath("/spaces/:spaceId/connections");
  routes.use(requireMember(parts));

  routes.post("/installations/:connectorId/start", async (c) => {
    const { spaceId, connectorId } = c.req.param();
    const { installationId: id } = await readBody(c, newAccount);
    return c.json(begin({ id, spaceId, userId: c.get("identity"), connectorId }, c.req.url));
  });

  routes.post("/installations/:id/reconnect", (c) => {
    const { spaceId, id } = c.req.param();
    const account = accounts.find(spaceId, id);
    if (!account) throw new Refusal(404, "This account is no longer connected.");
    const connectorId = String(account.app_id);
    return c.json(begin({ id, spaceId, userId: c.get("identity"), connectorId }, c.req.url));
  });

  routes.post("/installations/:id/submit", async (c) => {
    const { spaceId, id } = c.req.param();
    const { definitionId: connectorId, values } = await readBody(c, filledForm);
    const place = { id, spaceId, userId: c.get("identity"), connectorId };
    const { title, setup } = accounts.connectorFor(place);
    if (!setup?.type.startsWith("form")) throw new Refusal(409, `${title} has no such form.`);
    const credentials = readForm(setup.fields, values);
    if (setup.type === "form-page") return c.json(redirect(place, credentials, c.req.url));
    const identity = identityIn(title, setup.fields, credentials);
    accounts.connect(place, identity, credentials);
    return c.json({ identity });
  });

  routes.get("/installations/:id/status", (c) => {
    const account = accounts.find(c.req.param("spaceId"), c.req.param("id"));
    if (account?.app_installation_state !== "installed") return c.json({ phase: "pending" });
    const identity = JSON.parse(String(account.app_installation_identity));
    return c.json({ phase: "complete", identity });
  });

  routes.delete("/installations/:id", (c) => {
    const { spaceId, id } = c.req.param();
    accounts.disconnect(spaceId, id);
    closeFor(id, spaceId);
    return c.json({});
  });

  // What the service knows of an account is always up to date.
  routes.post("/reconcile", (c) => c.json({}));

  return new Hono<ServiceEnv>().route("/", routes).route(pagePath, outsidePage(accounts, pages));
}
