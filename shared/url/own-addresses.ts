import { attempt } from "../attempt.ts";
import { SERVICE_APP_DOMAIN, WEB_ORIGIN, WEBSITE_URL } from "../build-settings/public-addresses.ts";
import { localPreviewAppId, previewHostStart } from "./preview-host.ts";

const ownDomains = [
  SERVICE_APP_DOMAIN,
  ...[WEB_ORIGIN, WEBSITE_URL].map((url) => new URL(url).hostname),
];

const appDomain = SERVICE_APP_DOMAIN.replaceAll(".", "\\.");

/** The hosts of apps' previews. They lie in our domain, and what they serve is anyone's code. */
const TUNNEL_HOST_RE = new RegExp(
  `${previewHostStart}\\.tunnel(?:-dev|-local)?\\.${appDomain}$`,
  "i",
);

export function parseUrl(text: string): URL | null {
  return attempt(() => new URL(text)) ?? null;
}

/** Gives one to an address without any. What runs on this machine, or at a port of its own, hardly speaks https. */
export function withScheme(text: string): string {
  // A host with its port looks much like a scheme.
  const isPlain = /^(localhost|[^:/?#]+\.[^:/?#]+):\d|^localhost([/?#]|$)/i.test(text);
  if (isPlain) return `http://${text}`;
  return parseUrl(text) ? text : `https://${text}`;
}

/** Whether a host is this machine itself, by any of its names. */
export function isLoopbackHost(hostname: string): boolean {
  return /^(([\w-]+\.)*localhost|127\.0\.0\.1|\[::1\])$/.test(hostname);
}

/**
 * For whoever is no page of the program: "localhost" may lead there to "::1", where any user of the machine can listen while
 * the service is off. Only at 127.0.0.1 has the desktop program asked who answers.
 */
export function exactServiceUrl(url: string): string {
  return url.replace("//localhost:", "//127.0.0.1:");
}

export function isTovaneHost(hostname: string): boolean {
  const isInDomain = ownDomains.some((domain) => `.${hostname}`.endsWith(`.${domain}`));
  return isInDomain && !TUNNEL_HOST_RE.test(hostname);
}

/** The app whose preview an address shows. */
export function extractAppId({ hostname }: URL): string | null {
  return TUNNEL_HOST_RE.exec(hostname)?.[1] ?? localPreviewAppId(hostname);
}

/** Whether a browser can show the address as a document. */
export function isWebUrl(text: string): boolean {
  return /^(https?:\/\/|about:|data:|blob:)/i.test(text.trim());
}

/** Whether an address is for the program itself, and none for another one. */
export function isWebOrTovaneScheme(text: string): boolean {
  return /^(https?:|chrome-extension:|tovane)/.test(parseUrl(text)?.protocol ?? "");
}

/** These would run code, or open a file with whatever program it belongs to. */
const unsafeSchemes = ["javascript:", "data:", "blob:", "file:", "smb:"];

/** These mean something to our own pages alone. */
const innerSchemes = ["about:", "app:"];

/** Any page or reply can hold a link. */
export function isSafeForSystem(text: string): boolean {
  return ![...unsafeSchemes, ...innerSchemes].includes(parseUrl(text)?.protocol ?? "");
}
