import { recordOf, textOf } from "#shared/json.ts";
import { FIND_BROWSER_METHOD } from "#shared/types/computer-line.ts";
import type { Shell } from "../shell.ts";
import type { BrowserControl } from "./browser-control.ts";
import { notOpen } from "./tab-operations.ts";
import { isIncognito } from "./tab-placements.ts";

/** Lets the program of this device drive web pages. It, and through it the agent, learns nothing of incognito tabs. */
export function serveDevice({ browser, daemon, registry }: Shell, control: BrowserControl) {
  const { localMethods } = daemon;
  const isHidden = (browserTabId: unknown) => {
    const placement = browser.placements.find(String(browserTabId));
    return placement !== undefined && isIncognito(placement);
  };

  for (const method of control.methods) {
    localMethods.set(method, (params) => {
      const named = [params, recordOf(params.input)].map(({ browserTabId }) => browserTabId);
      const hidden = named.find(isHidden);
      return hidden ? notOpen(String(hidden)) : control.find(method)?.(params);
    });
  }
  localMethods.set("browser.engine.lifecycle.list", async ({ sessionId }) => {
    const listed = await browser.listTabs(textOf(sessionId));
    if (!listed.ok) return listed;
    const value = listed.value.filter(({ browserTabId }) => !isHidden(browserTabId));
    return { ok: true, value };
  });
  localMethods.set(FIND_BROWSER_METHOD, ({ browserTabId, spaceId }) => {
    if (browser.getTabStatus(String(browserTabId)) && !isHidden(browserTabId)) return "tab";
    const isShown = registry.getAll().some(({ currentSpaceId }) => currentSpaceId === spaceId);
    return spaceId && isShown ? "space" : null;
  });
}
