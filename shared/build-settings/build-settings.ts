import { assertDesktopEndpoints, assertStorageBucket, requireBuildSetting } from "./checks.ts";

// Fixed when the page is built. A wrong setting throws here, so that the page does not start.

const apiUrl = requireBuildSetting("API_URL", import.meta.env.API_URL);
const syncServiceUrl = requireBuildSetting("SYNC_SERVICE_URL", import.meta.env.SYNC_SERVICE_URL);

/** "prod", "dev" or "local". */
export const APP_ENV = requireBuildSetting("APP_ENV", import.meta.env.APP_ENV);
export const ANALYTICS_PROJECT_TOKEN = requireBuildSetting(
  "ANALYTICS_PROJECT_TOKEN",
  import.meta.env.ANALYTICS_PROJECT_TOKEN,
);
export const STORAGE_BUCKET_NAME = requireBuildSetting(
  "STORAGE_BUCKET_NAME",
  import.meta.env.STORAGE_BUCKET_NAME,
);
export const STORAGE_ENDPOINT = requireBuildSetting(
  "STORAGE_ENDPOINT",
  import.meta.env.STORAGE_ENDPOINT,
);
export const SUPPORT_WIDGET_APP_ID = requireBuildSetting(
  "SUPPORT_WIDGET_APP_ID",
  import.meta.env.SUPPORT_WIDGET_APP_ID,
);
export const { ANALYTICS_HOST, APP_VERSION } = import.meta.env;

assertStorageBucket(APP_ENV, STORAGE_BUCKET_NAME);
assertDesktopEndpoints(APP_ENV, apiUrl, syncServiceUrl);

export const API_URL = atPageOrigin(apiUrl);
export const SYNC_SERVICE_URL = atPageOrigin(syncServiceUrl);

/** A local build names the page's own origin "/", and so runs on any port. */
function atPageOrigin(url: string): string {
  return url === "/" ? (globalThis.location?.origin ?? "") : url;
}
