import type { WebContents } from "#platform/desktop/contract.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";

/** What opens by these does nothing until the user sends the mail, or dials. */
const unaskedSchemes = ["mailto:", "tel:"];

/** The scheme stands at the start, and the end of a long address tells nobody anything. */
const longestShown = 300;

/**
 * Hands an address to the program of the system that it belongs to. A press anywhere in a page lets it open one, and
 * so does a link in a message, whoever wrote that. So the user is asked, over the page, and told who wants it.
 */
export async function openOutside(shell: Shell, url: string, page: WebContents, askerUrl?: string) {
  const { host, menuLabels } = shell;
  const { href, protocol } = new URL(url);
  if (!unaskedSchemes.includes(protocol)) {
    const asker = askerUrl && (nameOf(shell, askerUrl) || nameOf(shell, page.getURL()));
    const question = asker
      ? menuLabels.siteOpensProgramLabel(asker)
      : menuLabels.of("linkOpensProgram");
    const shown = href.length > longestShown ? `${href.slice(0, longestShown)}…` : href;
    if (!(await page.ask(`${question}\n${shown}`, menuLabels.of("open")))) return;
  }
  await host.system.openExternal(url);
}

/** As the user knows a site, or an extension. An empty page has no name. */
export function nameOf({ browser }: Shell, url: string): string | undefined {
  const { protocol, host = "" } = parseUrl(url.replace(/^blob:/, "")) ?? {};
  const partition = protocol === "chrome-extension:" && browser.partitionForExtensionId(host);
  if (!partition) return host;
  return browser.engine.extensions.extensionForRuntimeId(partition, host).name;
}
