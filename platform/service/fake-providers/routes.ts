import { Hono } from "hono";
import {
  type IdentityProvider,
  type IdentityProviders,
  type ProviderName,
  providerNames,
} from "../auth/providers.ts";
import { ownerOnly } from "../computers/reach.ts";
import type { Clock } from "../contract.ts";
import type { ServiceEnv } from "../env.ts";
import { refuseForeigners } from "../origins.ts";
import { fakeProvider } from "./fake-provider.ts";

const titles = { google: "Google", apple: "Apple" };

/** The settings by which the service at `serviceUrl` uses its own stand-ins. */
export function standInProviders(serviceUrl: string): IdentityProviders {
  const standIn = (name: ProviderName): IdentityProvider => {
    const issuer = `${serviceUrl}/fake-providers/${name}`;
    return {
      issuer,
      clientId: "tovane-local",
      authorizationUrl: `${issuer}/authorize`,
      tokenUrl: `${issuer}/token`,
      keySetUrl: `${issuer}/keys`,
    };
  };
  // A benchmark runs the service unbuilt.
  const desktopClientId = import.meta.env?.GOOGLE_OAUTH_CLIENT_ID ?? "";
  return { google: { ...standIn("google"), desktopClientId }, apple: standIn("apple") };
}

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
