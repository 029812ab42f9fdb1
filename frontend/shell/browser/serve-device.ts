import { recordOf } from "#shared/json.ts";
import type { BrowserProcedures } from "#shared/types/browser-procedures.ts";
import { findBrowserMethod } from "#shared/types/computer-line.ts";
import type { Shell } from "../shell.ts";
import type { BrowserControl } from "./browser-control.ts";
import { notOpen } from "./tab-operations.ts";
import { isIncognito } from "./tab-placements.ts";

/**
 * Lets the program of this device drive web pages. It, and through it the agent, learns nothing of incognito tabs. Where
 * it asks for a space, it names that, and learns nothing of the pages of others.
 */
export function serveDevice(
  { browser, daemon, environment, registry }: Shell,
  control: BrowserControl,
) {
  const { localMethods } = daemon;
  const isHidden = (browserTabId: unknown, spaceId: unknown) => {
    const placement = browser.placements.find(String(browserTabId));
    if (!placement) return false;
    return isIncognito(placement) || (Boolean(spaceId) && spaceId !== placement.spaceId);
  };

  for (const method of control.methods) {
    localMethods.set(method, (params) => {
      const named = [params, recordOf(params.input)].map(({ browserTabId }) => browserTabId);
      const hidden = named.find((browserTabId) => isHidden(browserTabId, params.spaceId));
      return hidden ? notOpen(String(hidden)) : control.find(method)?.(params);
    });
  }
  const focus = "browser.engine.lifecycle.focus";
  const focusPage = localMethods.get(focus);
  localMethods.set(focus, async (params) => {
    const answer = await focusPage?.(params);
    const { window } = browser.placements.find(String(params.browserTabId))?.shellWindow ?? {};
    if (!window || !recordOf(answer).ok) return answer;
    // A client asks when its page has come, and the user may have gone to another program by then.
    if (window.isMinimized()) window.restore();
    window.focus();
    return answer;
  });
  const destroy = "browser.engine.lifecycle.destroy";
  localMethods.set(destroy, async (params) => {
    const tabId = String(params.browserTabId);
    if (isHidden(tabId, params.spaceId)) return notOpen(tabId);
    const shellWindow = browser.placements.find(tabId)?.shellWindow;
    const answer = await control.find(destroy)?.(params);
    // Its client would go on showing a tab without a page.
    if (answer?.ok)
      shellWindow?.browserTabs.sendToRenderer("browser:tabDetached", { tabId, isClosed: true });
    return answer;
  });
  const list = "browser.engine.lifecycle.list";
  localMethods.set(list, async (params) => {
    const listed = (await control.find(list)?.(params)) as BrowserProcedures[typeof list]["answer"];
    if (!listed.ok) return listed;
    const value = listed.value
      .filter(({ browserTabId }) => !isHidden(browserTabId, params.spaceId))
      .map((tab) => {
        const shellWindow = browser.placements.find(tab.browserTabId)?.shellWindow;
        return { ...tab, browserWindowId: shellWindow?.id };
      });
    return { ok: true, value };
  });
  localMethods.set(findBrowserMethod, ({ browserTabId, spaceId }) => {
    const isOpen = browser.getTabStatus(String(browserTabId)) !== null;
    if (isOpen && !isHidden(browserTabId, spaceId)) return "tab";
    const isShown = registry.getAll().some(({ currentSpaceId }) => {
      // The one window of a computer is for all its spaces.
      return currentSpaceId === spaceId || environment.isComputerMode;
    });
    return spaceId && isShown ? "space" : null;
  });
}
