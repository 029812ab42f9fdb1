import type { LoadError } from "./contract.ts";

/** An address that did not load, by the name that Chromium has for the reason, such as "ERR_FAILED". */
export function loadError(errno: number, code: string): LoadError {
  return Object.assign(new Error(code), { errno, code });
}

/** Another load, or `stop`, came first. */
export const abortedLoad = () => loadError(-3, "ERR_ABORTED");
