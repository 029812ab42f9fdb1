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
    const asker = askerUrl && askerOf(shell, askerUrl, page);
    const question = asker
      ? menuLabels.siteOpensProgramLabel(asker)
      : menuLabels.of("linkOpensProgram");
    if (!(await asksToOpen(shell, question, href, page))) return;
  }
  await host.system.openExternal(url);
}

/**
 * Whether a web page may open a link of ours. It could do so while somebody types there, and the rest would go to
 * whatever opens.
 */
export function mayOpenInside(
  shell: Shell,
  url: string,
  page: WebContents,
  askerUrl: string,
): Promise<boolean> {
  const asker = askerOf(shell, askerUrl, page) || "about:blank";
  return asksToOpen(shell, shell.menuLabels.siteOpensLinkLabel(asker), url, page);
}

function asksToOpen({ menuLabels }: Shell, question: string, url: string, page: WebContents) {
  const shown = url.length > longestShown ? `${url.slice(0, longestShown)}…` : url;
  return page.ask(`${question}\n${shown}`, menuLabels.of("open"));
}

/** An empty frame has no name, and counts as its page's. */
const askerOf = (shell: Shell, askerUrl: string, page: WebContents) =>
  nameOf(shell, askerUrl) || nameOf(shell, page.getURL());

/** As the user knows a site, or an extension. An empty page has no name. */
export function nameOf({ browser }: Shell, url: string): string | undefined {
  const { protocol, host = "" } = parseUrl(url.replace(/^blob:/, "")) ?? {};
  const partition = protocol === "chrome-extension:" && browser.partitionForExtensionId(host);
  if (!partition) return host;
  return browser.engine.extensions.extensionForRuntimeId(partition, host).name;
}
