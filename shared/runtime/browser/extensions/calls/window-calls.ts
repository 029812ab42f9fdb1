import { webSearchUrl } from "../../../../url/web-search.ts";
import type { ChromeCalls } from "./chrome-call.ts";
import { openTab, resolveChromeTabTarget } from "./tab-calls.ts";

/** What extensions ask of the window around its pages. */
export const windowCalls: ChromeCalls = {
  /** They know one window, in which each of theirs is a tab. */
  "windows.create": async ({ url = "about:blank", incognito }, context) => {
    if (incognito) throw new Error("Extensions can't open incognito windows");
    const tabs: object[] = [];
    for (const one of [url].flat()) tabs.push(await openTab(context, one));
    return { id: 1, focused: true, incognito: false, type: "normal", tabs };
  },

  "search.query": async ({ text, disposition, tabId }, context) => {
    const url = webSearchUrl(String(text ?? ""), context.runtime.api.baseUrl);
    if (disposition && disposition !== "CURRENT_TAB") return void (await openTab(context, url));
    await context.browser.navigateView(resolveChromeTabTarget(tabId, context), url);
  },
};
