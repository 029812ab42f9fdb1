/** Tells an app who asks, by a token for that app alone. */
export const TOVANE_APP_TOKEN_HEADER = "x-tovane-app-token";

/** Lets the browser of a member in, where no program can add the header. It is good for a moment only. */
export const entranceParam = "tovane_entrance";

/** On the host of each app. */
export const appLoaderPath = "/__tovane/loader";

/** Where a released app opens. Below "localhost" the service itself shows it, at its own port and without a certificate. */
export function appHostUrl(hostname: string, apiBaseUrl: string): string {
  if (!hostname.endsWith(".localhost")) return `https://${hostname}`;
  const { port } = new URL(apiBaseUrl);
  return `http://${hostname}${port && `:${port}`}`;
}
