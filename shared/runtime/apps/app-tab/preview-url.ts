import { SERVICE_APP_DOMAIN } from "../../../build-settings/public-addresses.ts";
import { isLoopbackHost } from "../../../url/own-addresses.ts";
import { PREVIEW_TOKEN_PARAM, previewComponentLabel } from "../../../url/preview-host.ts";

interface PreviewPlace {
  apiBaseUrl: string;
  appId: string;
  componentName: string;
  /** Lets a browser in, for a few minutes. */
  token: string;
}

/** Where the page of an app's user interface opens. Fails for a name without a Latin letter or digit. */
export function buildPreviewUrl(place: PreviewPlace): string {
  const { hostname, port } = new URL(place.apiBaseUrl);
  const label = `${previewComponentLabel(place.componentName)}-${place.appId}`;
  const url = new URL(
    isLoopbackHost(hostname)
      ? `http://${label}.localhost:${port}`
      : `https://${label}.${tunnelOf(hostname)}.${SERVICE_APP_DOMAIN}`,
  );
  url.searchParams.set(PREVIEW_TOKEN_PARAM, place.token);
  return url.href;
}

/** Each kind of service has its own way to the computers. */
function tunnelOf(apiHost: string): string {
  const { DEV_API_HOST, LOCAL_API_HOST } = import.meta.env;
  if (apiHost === DEV_API_HOST) return "tunnel-dev";
  return apiHost === LOCAL_API_HOST || isPrivateIpv4(apiHost) ? "tunnel-local" : "tunnel";
}

/** Also of a network that a provider shares out among its customers. */
function isPrivateIpv4(host: string): boolean {
  const [, first = 0, second = 0] = /^(\d+)\.(\d+)\.\d+\.\d+$/.exec(host)?.map(Number) ?? [];
  if (first === 10) return true;
  if (first === 172) return second >= 16 && second <= 31;
  if (first === 100) return second >= 64 && second <= 127;
  return (first === 192 && second === 168) || (first === 169 && second === 254);
}
