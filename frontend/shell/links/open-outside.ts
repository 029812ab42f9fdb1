import type { WebContents } from "#platform/desktop/contract.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";

/** What opens by these does nothing until the user sends the mail, or dials. */
const unaskedSchemes = ["mailto:", "tel:"];

/** The scheme stands at the start, and the end of a long address tells nobody anything. */
const longestShown = 300;

/**
 * Hands an address to the program of the system that it belongs to. A press anywhere in a page lets it open one, and
 * so does a link in a message, whoever wrote that. So the user is asked, over the page. `site` names who asks.
 */
export async function openOutside(
  { host, menuLabels }: Shell,
  url: string,
  page: WebContents,
  site?: string,
) {
  const { href, protocol } = new URL(url);
  if (!unaskedSchemes.includes(protocol)) {
    const question = site
      ? menuLabels.siteOpensProgramLabel(site)
      : menuLabels.of("linkOpensProgram");
    const shown = href.length > longestShown ? `${href.slice(0, longestShown)}…` : href;
    if (!(await page.ask(`${question}\n${shown}`, menuLabels.of("open")))) return;
  }
  await host.system.openExternal(url);
}

/** Of a web page, as the user knows it. */
export function siteOf(page: WebContents): string | undefined {
  return parseUrl(page.getURL())?.host;
}
