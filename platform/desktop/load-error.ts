import type { LoadError } from "./contract.ts";

/** An address that did not load, by the name that Chromium has for the reason, such as "ERR_FAILED". */
export function loadError(errno: number, code: string): LoadError {
  return Object.assign(new Error(code), { errno, code });
}

/** Throws for what no page can load, before anything is tried. */
export function checkAddress(pageUrl: string) {
  if (!URL.canParse(pageUrl)) throw loadError(-300, "ERR_INVALID_URL");
  if (!/^(https?|about|data|file|blob):$/.test(new URL(pageUrl).protocol)) {
    throw loadError(-302, "ERR_UNKNOWN_URL_SCHEME");
  }
}

/** Before the address of a page, of which the source is shown. */
export const sourceScheme = "view-source:";

/** Another load, or `stop`, came first. */
export const abortedLoad = () => loadError(-3, "ERR_ABORTED");
