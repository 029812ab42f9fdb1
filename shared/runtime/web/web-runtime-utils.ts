/*
 * Gives a browser page its clipboard, window and link functions; `openUrl` completes an address
 * before checking it.
 */
import { isSafeForSystem, parseUrl } from "../../url/own-addresses.ts";
import { writeToClipboard } from "../page/clipboard.ts";
import { RuntimeUtils } from "../runtime-utils.ts";

export class WebRuntimeUtils extends RuntimeUtils {
  override writeToClipboard(text: string): Promise<void> {
    return writeToClipboard(text);
  }

  override canOpenWindow(): boolean {
    // Browsers that do not report user activation count as able.
    return navigator.userActivation?.isActive ?? true;
  }

  override openUrl(url: string) {
    const address = withScheme(url);
    if (isSafeForSystem(address)) window.open(address, "_blank", "noopener,noreferrer");
  }
}

export function withScheme(url: string): string {
  // A host with its port looks much like a scheme.
  const hasScheme = parseUrl(url) && !/^(localhost|[^:/]*\.[^:/]*):\d/.test(url);
  return hasScheme ? url : `https://${url}`;
}
