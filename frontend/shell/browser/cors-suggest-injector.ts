import { webSuggestAddress } from "#shared/url/web-search.ts";
import type { Shell } from "../shell.ts";
import { serviceUrl } from "../windows/loading/shell-page-url.ts";

const header = "Access-Control-Allow-Origin";

/** Search engines let only pages of their own read what they suggest. The program's pages may too, and no web page. */
export function registerCorsSuggestInjector({ host, environment }: Shell) {
  const address = webSuggestAddress(serviceUrl(environment));
  host.sessions.default.onHeadersReceived([`${address}*`], ({ headers }) => {
    const others = Object.entries(headers).filter(
      ([name]) => name.toLowerCase() !== header.toLowerCase(),
    );
    return { ...Object.fromEntries(others), [header]: "*" };
  });
}
