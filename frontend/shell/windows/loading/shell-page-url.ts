import type { WebContents } from "#platform/desktop/contract.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import type { ShellEnvironment } from "../../start/environment.ts";

export const DESKTOP_SHELL_SCHEME = "app";
export const DESKTOP_SHELL_HOST = "tovane";
export const DESKTOP_SHELL_ORIGIN = `${DESKTOP_SHELL_SCHEME}://${DESKTOP_SHELL_HOST}`;

export function desktopShellUrl(path = "/"): string {
  return `${DESKTOP_SHELL_ORIGIN}${path.startsWith("/") ? "" : "/"}${path}`;
}

/** The address of one of the program's own pages in this build. */
export function shellPageUrl({ isPackaged, variables }: ShellEnvironment, path = "/index.html") {
  if (isPackaged) return desktopShellUrl(path);
  return `http://localhost:${variables.DEV_SERVER_PORT || "5173"}${path}`;
}

/** Of the service that the pages were built for. */
export function serviceUrl(environment: ShellEnvironment): string {
  const { href } = new URL(import.meta.env.API_URL, shellPageUrl(environment));
  return href.replace(/\/$/, "");
}

export function isShellPageUrl(url: string, environment: ShellEnvironment): boolean {
  const own = new URL(shellPageUrl(environment));
  const asked = parseUrl(url);
  // Under a scheme of our own `origin` is "null", like that of any file.
  return asked?.protocol === own.protocol && asked.host === own.host;
}

/** What a page shows. For an error in the place of a document, the host names the one that failed. */
export function documentUrl(page: WebContents): string {
  return page.isErrorPage() ? "chrome-error://chromewebdata/" : page.getURL();
}

/** Origin and path alone: the address of a preview carries an access token in its query. */
export function addressForLog(url: string | undefined): string {
  const parsed = parseUrl(url ?? "");
  if (!parsed) return "";
  const { protocol, host, pathname } = parsed;
  if (host) return `${protocol}//${host}${pathname}`;
  return protocol === "data:" ? protocol : `${protocol}${pathname}`;
}
