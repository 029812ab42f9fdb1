/*
 * Lets a test act as a window's client: open a tab, show it, run engine operations on it and look
 * up its view. Calls to the engine carry a full identity made from the tab's id and the profile,
 * so a test names a tab by its id alone.
 */
import type { View } from "#platform/desktop/contract.ts";
import type { BrowserResult, EngineTabStatus } from "#shared/types/browser-engine.ts";
import type { ViewSuspension } from "#shared/types/shell-bridge.ts";
import { type servingShell, settle } from "../testing.ts";

type OpenedWindow = Awaited<ReturnType<ReturnType<typeof servingShell>["openWindow"]>>;

export const place = { x: 260, y: 81, width: 629, height: 863 };

/** What a window's client does with web pages, all of one profile unless told. */
export function pagesOf({ id, shellWindow, tovane }: OpenedWindow, profileId = "profile") {
  const { browser } = tovane;
  const identityOf = (browserTabId: string) => ({
    browserTabId,
    sessionId: `session of ${profileId}`,
    profileId,
    operationId: crypto.randomUUID(),
    navigationGeneration: 0,
  });
  // Value is the test's own claim about the answer; nothing checks it.
  const run = async <Value = unknown>(operation: string, browserTabId: string, input?: object) =>
    (await browser.engineInvoke(`browser.engine.${operation}`, {
      ...identityOf(browserTabId),
      input,
    })) as BrowserResult<Value>;
  const viewOf = (tabId: string) => shellWindow.browserTabs.views.get(tabId) as View;

  return {
    identityOf,
    run,
    viewOf,
    async open(
      tabId: string,
      {
        url = `https://${tabId}.example/`,
        partition = `persist:${profileId}`,
        spaceId = "home",
      } = {},
    ) {
      const tab = { ...identityOf(tabId), partition, spaceId, browserWindowId: id };
      // The shell learns of the tab's window, space and partition before the engine is asked to
      // create it, so this order must stay.
      await browser.productInvoke("browser.product.tab.prepare", tab);
      const created = await run<EngineTabStatus>("lifecycle.create", tabId, { url });
      await settle();
      return created;
    },
    async show(tabId: string, bounds = place) {
      await browser.setBounds({ tabId, bounds });
      await run("lifecycle.show", tabId);
    },
    suspend: (request: ViewSuspension) => browser.setActiveViewSuspended(request),
  };
}
