import { DEFAULT_LOCALE, matchLocale } from "../locale/supported-locales.ts";
import { STORAGE_BUCKET_NAME, STORAGE_ENDPOINT } from "./build-settings.ts";

export const {
  /** The service's public web origin: in-app links begin with it. */
  WEB_ORIGIN,
  WEBSITE_URL,
  /** The domain of apps and their previews. */
  SERVICE_APP_DOMAIN,
  DOWNLOAD_URL,
  INSTALL_URL,
  /** What the desktop program is registered as at Google. */
  GOOGLE_OAUTH_CLIENT_ID,
} = import.meta.env;

/** A local build names a path of its service, which can link the machine on which that runs and no other. */
export const linksOwnMachineAlone = INSTALL_URL.startsWith("/");

export function docsUrl(locale: string, path: string): string {
  const code = matchLocale(locale, false);
  const language = code === DEFAULT_LOCALE ? "" : `/${code}`;
  return `${import.meta.env.DOCS_URL}${language}${!path || path.startsWith("/") ? path : `/${path}`}`;
}

/** Where the object storage serves a public object, such as a space's logo. */
export function publicObjectUrl(key: string): string {
  return `https://${STORAGE_BUCKET_NAME}.${STORAGE_ENDPOINT.replace(/^https:\/\//, "")}/${key}`;
}
