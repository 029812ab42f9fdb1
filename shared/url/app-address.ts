/** Tells an app who asks, by a token for that app alone. */
export const TOVANE_APP_TOKEN_HEADER = "x-tovane-app-token";

/** On the host of each app. */
export const appLoaderPath = "/__tovane/loader";

/** Where a released app opens. Below "localhost" the service itself shows it, at its own port and without a certificate. */
export function appHostUrl(hostname: string, apiBaseUrl: string): string {
  if (!hostname.endsWith(".localhost")) return `https://${hostname}`;
  const { port } = new URL(apiBaseUrl);
  return `http://${hostname}${port && `:${port}`}`;
}
