import { SERVICE_APP_DOMAIN } from "../build-settings/public-addresses.ts";
import { appLoaderPath } from "./app-address.ts";
import { parseUrl } from "./own-addresses.ts";

const installIdPattern = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/i;
const tunnelPattern = /\.tunnel(?:-dev|-local)?$/;
/** Hosts of the service itself. */
const serviceHostPattern =
  /^(?:api|api-dev|api-local|sync|download|install|web|dev-web|local-web|docs)(?:\.|$)/;

/** The name of an app's host below their domain. Previews lie deeper, and know their users otherwise. */
const appLabelPattern =
  /^(?:(?:dev-|local-)?tovane-[\w-]+|(?:dev--|local--)?[a-z\d](?:[a-z\d-]{0,48}[a-z\d])?)$/;

/** Under which names the token of an installed app is kept for whoever sees only an address of the app. */
export function appIdentityKeys(itemId: string, launchUrl: string | null): string[] {
  const hostKey = launchUrl && identityKeyOfAddress(launchUrl);
  return [...new Set([itemId.toLowerCase(), hostKey])].filter((key) => key) as string[];
}

/** The id of the installation that the host names, else the host of an app; null for any other address. */
function identityKeyOfAddress(address: string): string | null {
  const url = parseUrl(address);
  if (!url) return null;
  const installId = installIdPattern.exec(url.host)?.[0];
  if (installId) return installId.toLowerCase();
  return isAppHost(url) ? `host:${url.hostname}` : null;
}

/** The same for an app that has been published or installed: nobody else may learn who uses it. */
export function identityKeyOfRequest(address: string): string | null {
  const url = parseUrl(address);
  if (!url || !isAppHost(url)) return null;
  const label = url.hostname.slice(0, -`.${SERVICE_APP_DOMAIN}`.length);
  return appLabelPattern.test(label) ? identityKeyOfAddress(address) : null;
}

/** What the frame of an app loads first: it asks who uses the app, and leads on to it. Other addresses stay as they are. */
export function appLoaderUrl(address: string): string {
  const url = parseUrl(address);
  return url && isAppHost(url) ? `${url.origin}${appLoaderPath}` : address;
}

function isAppHost({ protocol, hostname }: URL): boolean {
  const domain = `.${SERVICE_APP_DOMAIN}`;
  if (!hostname.endsWith(domain)) return false;
  // Names below "localhost" lead to this machine, which has no certificate.
  if (protocol !== "https:" && !hostname.endsWith(".localhost")) return false;
  return (
    !tunnelPattern.test(hostname.slice(0, -domain.length)) && !serviceHostPattern.test(hostname)
  );
}
