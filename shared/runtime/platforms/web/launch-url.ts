import { attempt } from "../../../attempt.ts";
import { WEB_ORIGIN } from "../../../build-settings/public-addresses.ts";
import { safeSessionStorage } from "../../ground/storage/page-storage.ts";

/** Holds the in-app link that opened the page, so that it survives a reload during sign-in. */
const launchUrlKey = "tovane:launch-url";

const DEEP_LINK_PREFIX = "/ref/";

/** The in-app link that opened this page, taken out of its address; null without one. */
export function takeLaunchUrl(): string | null {
  const { pathname, search, hash, origin } = location;
  if (!pathname.startsWith(DEEP_LINK_PREFIX)) return safeSessionStorage.get(launchUrlKey);
  const launchUrl = WEB_ORIGIN + pathname + search + hash;
  attempt(() => history.replaceState(null, "", `${origin}/app/`));
  safeSessionStorage.set(launchUrlKey, launchUrl);
  return launchUrl;
}

export function forgetLaunchUrl() {
  safeSessionStorage.remove(launchUrlKey);
}
