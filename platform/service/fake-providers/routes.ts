import { Hono } from "hono";
import {
  type IdentityProvider,
  type IdentityProviders,
  type ProviderName,
  providerNames,
} from "../auth/providers.ts";
import type { Clock } from "../contract.ts";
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
}): Hono {
  const routes = new Hono().use(refuseForeigners);
  for (const name of providerNames) {
    const provider = parts.settings.providers[name];
    routes.route(`/${name}`, fakeProvider(titles[name], provider, parts.clock));
  }
  return routes;
}
