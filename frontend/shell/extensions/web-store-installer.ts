import type { ChromeWebStoreBundle, WantedExtensionBundle } from "#shared/types/extensions.ts";
import { originOf } from "#shared/url/web-search.ts";
import type { Shell } from "../shell.ts";
import { serviceUrl } from "../windows/loading/shell-page-url.ts";
import { fetchInThread } from "./fetch-in-thread.ts";
import { isExtensionVersion, readBundle } from "./stored-bundle.ts";

const EXTENSION_ID_RE = /^[a-z]{32}$/;

/** The store has packages for the version of Chrome that it hears. */
export function buildCrxDownloadUrl(
  extensionId: string,
  apiBaseUrl: string,
  chromeVersion: string,
): string {
  if (!EXTENSION_ID_RE.test(extensionId)) throw new Error("Invalid Chrome Web Store extension id");
  const query = new URLSearchParams({
    response: "redirect",
    prodversion: chromeVersion,
    acceptformat: "crx2,crx3",
    x: `id=${extensionId}&uc`,
  });
  const origin = originOf(import.meta.env.WEB_STORE_UPDATE_ORIGIN, apiBaseUrl);
  return `${origin}/service/update2/crx?${query}`;
}

/**
 * Puts the files of an extension on this device, unless they are here: the exact ones that are asked for, or what the
 * store has now. All users of the device share them.
 */
export async function materializeChromeWebStoreExtension(
  { appData, environment, host }: Shell,
  { extensionId, expectedVersion = null, expectedHash = null }: WantedExtensionBundle,
  fetchBundle = fetchInThread,
): Promise<ChromeWebStoreBundle> {
  const { runtimeVersion } = host.app;
  const url = buildCrxDownloadUrl(extensionId, serviceUrl(environment), runtimeVersion ?? "");
  if (isExtensionVersion(expectedVersion) && /^[0-9a-f]{64}$/.test(expectedHash ?? "")) {
    const place = { extensionId, version: expectedVersion, hash: expectedHash as string };
    const stored = readBundle(appData, place);
    if (stored) return stored;
  }
  const userData = host.app.getPath("userData");
  return fetchBundle({ extensionId, url, expectedVersion, userData });
}
