import type { WebContents } from "#platform/desktop/contract.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";

/** What an app may do unasked; whatever else its page wants is refused. */
const allowedToApps = [
  "media",
  "geolocation",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "fullscreen",
  // A part of the app's own storage.
  "filesystem",
];

/** The address that each page was made for. Windows share the sessions of these pages. */
const homes = new WeakMap<WebContents, string>();

/** From now on the page belongs to the app at that address, wherever its links lead. */
export function setAppHome(page: WebContents, url: string) {
  homes.set(page, url);
  page.session.onPermissionRequest((request) => {
    // Into the user's folder for them.
    if (request.permission === "download") return true;
    const home = parseUrl(appHomeOf(request.page));
    const isApp = home?.origin === request.origin;
    return isApp && !request.isShared && allowedToApps.includes(request.permission);
  });
}

export function appHomeOf(page: WebContents): string {
  return homes.get(page) ?? "";
}
