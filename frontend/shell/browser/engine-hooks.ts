/*
 * Builds the callbacks through which the browser engine reaches the shell. Most of them receive
 * just a tab id, find the tab's placement by it and go on to that window's `browserTabs` or page.
 * Questions to the user are put on the window's own page, and engine events go back to the engine
 * host. The rest hands over permission stores, ad rules and extension hooks.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { BrowserEngineHooks } from "#platform/browser-engine/contract.ts";
import { extensionHooks } from "../extensions/extension-hooks.ts";
import { mayOpenInside } from "../links/open-outside.ts";
import { routeShellUrl } from "../links/url-routing.ts";
import type { Shell } from "../shell.ts";
import { AdblockRulesFile } from "./adblock-rules-file.ts";
import type { BrowserEngineHost } from "./browser-engine-host.ts";
import { SitePermissionStore } from "./site-permission-store.ts";

/** Leads what the engine asks of the shell to the window that has the tab. */
export function engineHooks(shell: Shell, engineHost: BrowserEngineHost): BrowserEngineHooks {
  const { placements } = engineHost;
  // Looked up at each call and never kept, because a tab can move to another window while its page
  // lives on.
  const windowOf = (browserTabId: string) => placements.placementFor(browserTabId).shellWindow;
  const tabsOf = (browserTabId: string) => windowOf(browserTabId).browserTabs;
  const detachView = (browserTabId: string) => void tabsOf(browserTabId).detachView(browserTabId);

  return {
    windowOf: (browserTabId) => windowOf(browserTabId).window,
    attachView: ({ browserTabId, view, sessionId, profileId, navigationGeneration }) => {
      const placement = placements.placementFor(browserTabId);
      // Changes the placement in place, so whoever holds the same object sees the new session too.
      // It comes before the view is attached, so that code run by attaching already finds these
      // values.
      Object.assign(placement, { sessionId, profileId, navigationGeneration });
      placement.shellWindow.browserTabs.attachView(browserTabId, view);
    },
    detachView,
    detachDiscardedView: detachView,
    showView: (browserTabId) => tabsOf(browserTabId).showView(browserTabId),
    hideView: (browserTabId) => tabsOf(browserTabId).hideView(browserTabId),
    focusView: (browserTabId) => tabsOf(browserTabId).focusView(browserTabId),
    requestTabCreate: ({ url, active, openerTabId, ...names }) => {
      // The new tab goes beside its opener, in the window where the opener is now. What else the
      // request holds travels on in `names`.
      const opener = placements.placementFor(openerTabId);
      tabsOf(openerTabId).openBeside(opener, url, active, names);
    },
    offerTab: (browserTabId, url, askerUrl) =>
      tabsOf(browserTabId).offerBeside(placements.placementFor(browserTabId), url, askerUrl),
    openElsewhere: async (browserTabId, url, askerUrl) => {
      const { browserTabs, window } = windowOf(browserTabId);
      // A tab without a view falls back to the window's own page. The page is picked before the
      // wait below and stays the same after it, even if the tab moves.
      const { page } = browserTabs.views.get(browserTabId) ?? window;
      const isOwn = routeShellUrl(url, shell.environment.protocolScheme) === "client";
      // Only addresses that route to the client wait for this answer, and a refusal ends here
      // without a word to the caller. Others go straight on.
      if (isOwn && !(await mayOpenInside(shell, url, page, askerUrl))) return;
      // The tab may have gone to another window by then.
      windowOf(browserTabId)._openUrl(url, page, askerUrl);
    },
    asksToLeave: async (browserTabId) => {
      const { menuLabels } = shell;
      const { title, url } = engineHost.getTabStatus(browserTabId) ?? {};
      const question = `${menuLabels.of("leavePage")} ${menuLabels.of("typedMayBeLost")}`;
      const { page } = windowOf(browserTabId).window;
      // A page with an empty title is named by its address.
      return page.ask(`${question}\n${title || url}`, menuLabels.of("leave"));
    },
    asksToPostAgain: async (browserTabId, url) => {
      const { menuLabels } = shell;
      const question = menuLabels.postAgainLabel(new URL(url).host);
      // The tab's own page is covered by the client's words where it has failed.
      return windowOf(browserTabId).window.page.ask(question, menuLabels.of("sendAgain"));
    },
    onContextMenu: (browserTabId, details) =>
      tabsOf(browserTabId).showContextMenu(browserTabId, details),
    onEvent: (event) => engineHost.handleEngineEvent(event),
    sitePermissions: shell.sitePermissions,
    incognitoPermissions: new SitePermissionStore(),
    adblockRules: new AdblockRulesFile(() => shell.appData.global.adblockRulesFile()),
    readListRule: () => readFile(join(shell.host.app.resourcesPath, "shell/list-rule.js"), "utf8"),
    extensions: extensionHooks(shell),
  };
}
