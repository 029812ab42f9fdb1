import type { ChromeApiContext } from "./chrome-call.ts";
import { routeChromeApiCall } from "./extension-requests.ts";

/** Asks as an extension does, with just what the tested calls need. */
export function askWith(context: { [Name in keyof ChromeApiContext]?: unknown }) {
  return (type: string, payload: object = {}) =>
    routeChromeApiCall(type, payload, context as ChromeApiContext);
}
