import { webSearchUrl } from "../../../../url/web-search.ts";
import { waitAtMost } from "../../../ground/db/time-limit.ts";
import type { ChromeCalls } from "./chrome-call.ts";
import { openTab, resolveChromeTabTarget } from "./tab-calls.ts";

/** A file that is on its way for so long has begun to come. */
const refusalMs = 3000;

let lastDownload = 0;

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

  /** As if the page in view had saved it: the user finds it among the downloads. */
  "downloads.download": async ({ url }, context) => {
    const address = String(url);
    if (!/^(https?|data):/.test(address)) throw new Error(`Extensions can't save ${address}`);
    const page = context.browser.ensureBrowserTab(resolveChromeTabTarget(undefined, context));
    await waitAtMost(refusalMs, Promise.resolve(page?.run("files.download", { url: address })));
    return ++lastDownload;
  },
};
