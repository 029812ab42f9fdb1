/*
 * Puts the browser engine together: it creates the objects that hold state, then builds the groups
 * of operations on them. Tabs, request rules, profiles, files and extensions exist once and are
 * shared by the groups that need them, so a tab opened by one is known to the others. Events pass
 * through a wrapped hook that serves the caller first and the extensions second.
 */
import type { DesktopHost } from "#platform/desktop/contract.ts";
import { EngineAdblock } from "./adblock.ts";
import { createCapture } from "./capture.ts";
import type { BrowserEngine, BrowserEngineHooks } from "./contract.ts";
import { EngineTabs } from "./engine-tabs.ts";
import { EngineExtensions } from "./extensions.ts";
import { EngineFiles } from "./files.ts";
import { createFind } from "./find.ts";
import { createLifecycle } from "./lifecycle.ts";
import { createNavigation } from "./navigation.ts";
import { createObserve, createQuestions } from "./observe.ts";
import { createPageOperations } from "./page-operations.ts";
import { EngineProfiles } from "./profiles.ts";
import { RequestRules } from "./request-rules.ts";
import { createSiteInfo } from "./site-info.ts";

export function createBrowserEngine(host: DesktopHost, given: BrowserEngineHooks): BrowserEngine {
  const hooks: BrowserEngineHooks = {
    ...given,
    // Uses extensions before its declaration below, which works only because no event may come
    // until this function has set it; an earlier one would throw.
    onEvent(event) {
      given.onEvent(event);
      extensions.follow(event);
    },
  };
  const tabs = new EngineTabs(hooks);
  // Profiles, extensions and ad blocking all set their rules on this one object.
  const rules = new RequestRules(host);
  const profiles = new EngineProfiles(host, hooks, tabs, rules);
  const files = new EngineFiles(tabs);
  const extensions = new EngineExtensions(host, hooks, tabs, profiles, rules, files);
  return {
    lifecycle: createLifecycle(host, hooks, tabs, profiles, files, extensions),
    navigation: createNavigation(tabs),
    page: createPageOperations(tabs),
    capture: createCapture(tabs),
    observe: createObserve(tabs),
    host: createQuestions(tabs),
    find: createFind(tabs),
    profile: profiles,
    adblock: new EngineAdblock(rules, hooks, tabs),
    siteInfo: createSiteInfo(tabs, profiles),
    files,
    extensions,
    getView: (browserTabId) => tabs.find(browserTabId)?.view ?? null,
    getTabStatus(browserTabId) {
      const status = tabs.find(browserTabId)?.status;
      // A copy, so that callers can't change the tab's own fields through it.
      return status ? { ...status } : null;
    },
    // True for a tab that another one has opened, or that has itself opened one that still has a
    // view. An unknown tab counts as having opened none.
    hasPartner(browserTabId) {
      const opened = [...(tabs.find(browserTabId)?.openedTabIds ?? [])];
      return (
        tabs.openerOf(browserTabId) !== undefined ||
        opened.some((id) => Boolean(tabs.find(id)?.view))
      );
    },
  };
}
