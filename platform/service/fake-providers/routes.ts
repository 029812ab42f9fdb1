import { Hono } from "hono";
import { type IdentityProviders, providerNames } from "../auth/providers.ts";
import { ownerOnly } from "../computers/reach.ts";
import type { Clock } from "../contract.ts";
import type { ServiceEnv } from "../env.ts";
import { refuseForeigners } from "../origins.ts";
import { fakeProvider } from "./fake-provider.ts";

const titles = { google: "Google", apple: "Apple" };

export function fakeProviderRoutes(parts: {
  clock: Clock;
  settings: { providers: IdentityProviders };
}): Hono<ServiceEnv> {
  const routes = new Hono<ServiceEnv>().use(refuseForeigners);
  for (const name of providerNames) {
    const provider = parts.settings.providers[name];
    // Other pages below "/fake-providers/" know their user by their address.
    routes.use(`/${name}/*`, ownerOnly);
    routes.route(`/${name}`, fakeProvider(titles[name], provider, parts.clock));
  }
  return routes;
}
