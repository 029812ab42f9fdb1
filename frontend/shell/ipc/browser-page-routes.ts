/*
 * Lets a window's client act on the page in one of its tabs: zoom, sound, find, edit actions, site
 * data and the keyboard. Many calls go through the local `handle`, which turns a tab id into the
 * engine's context, and through `act`, which unwraps the engine's result. Calls that need no tab,
 * or must bear one that has closed, are registered on `calls` directly. Those that press Tab or
 * edit first move the keyboard to the page and wait for it there.
 */
import type { BrowserEngine } from "#platform/browser-engine/contract.ts";
import type { FindRequest, WindowOffers } from "#shared/types/browser-bridge.ts";
import type {
  BrowserResult,
  EditAction,
  EngineTabIdentity,
  SitePermission,
} from "#shared/types/browser-engine.ts";
import { unwrap } from "../browser/browser-engine-host.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/**
 * Settles at once if the document has the focus, else at its focus event, and after 300 ms in any
 * case, so a page that never gets the keyboard cannot hold up the call for good. Resolving a
 * second time does nothing.
 */
const awaitKeyboard = `new Promise((resolve) => {
  if (document.hasFocus()) resolve();
  addEventListener("focus", () => resolve(), { once: true });
  setTimeout(resolve, 300);
})`;

interface PageRequest {
  tabId: string;
}

/** What a window's client asks of the web page in one of its tabs. */
export function registerBrowserPageRoutes({ calls, browser }: Shell) {
  // The context comes from the tabs of the window that calls. A missing request or tab id fails
  // before `run` is reached.
  const handle = <Request extends PageRequest>(
    channel: string,
    run: (
      engine: BrowserEngine,
      context: EngineTabIdentity,
      request: Request,
      window: ShellWindow,
    ) => Promise<unknown>,
  ) =>
    calls.registerWindowIpc<Request>(channel, (window, _, request) => {
      if (!request?.tabId) throw new Error(`"${channel}" needs a tab.`);
      return run(browser.engine, window.browserTabs.contextFor(request.tabId), request, window);
    });
  const act = async <Value>(result: Promise<BrowserResult<Value>>) => unwrap(await result);

  handle("browser:openDevTools", ({ page }, context) => act(page.openDevTools(context)));
  handle<PageRequest & { level: number }>("browser:setZoom", ({ page }, context, { level }) =>
    act(page.setZoom(context, level)),
  );
  handle("browser:getZoom", ({ page }, context) => act(page.getZoom(context)));
  handle<PageRequest & { muted: boolean }>("browser:setAudioMuted", (_, context, { muted }) =>
    act(browser.setAudioMuted(context, muted)),
  );
  handle<PageRequest & { shift?: boolean }>(
    "browser:routeTabKey",
    async ({ page }, context, { tabId, shift }, { browserTabs }) => {
      browserTabs.focusView(tabId);
      // What a page has focused before it gets the keyboard, it forgets.
      await page.runScript(context, { script: awaitKeyboard });
      return act(page.pressTab(context, shift === true));
    },
  );
  calls.registerWindowIpcOneWay<WindowOffers>("browser:setOffers", (window, _, offers) => {
    // Kept on the window, where `browser:getOffers` reads the latest ones. A call without offers
    // resets them to null.
    window.offers = offers ?? null;
  });
  calls.registerWindowIpc("browser:getOffers", ({ offers }) => offers);
  calls.registerWindowIpc<PageRequest & { isOn: boolean }>(
    "browser:setListKeys",
    async ({ browserTabs, keys }, _, request) => {
      // The page may have gone with its list.
      const page = browserTabs.views.get(request?.tabId ?? "")?.page;
      if (page) keys.notePage(page, { hasList: request?.isOn });
    },
  );
  calls.registerWindowIpc<PageRequest & { action: EditAction }>(
    "browser:runEditAction",
    async ({ browserTabs }, _, request) => {
      // A call without an id is an error, whereas a tab that has closed meanwhile ends the call
      // quietly.
      if (!request?.tabId) throw new Error("Browser edit action requires browserTabId");
      // It may have closed since the menu opened.
      if (!browserTabs.find(request.tabId)) return;
      const context = browserTabs.contextFor(request.tabId);
      const { page } = browser.engine;
      // The clipboard is for the page that has the keyboard.
      browserTabs.focusView(request.tabId);
      // Has to come between the focus and the edit, as moving the keyboard takes effect in the
      // page only later.
      await page.runScript(context, { script: awaitKeyboard });
      await act(page.editAction(context, request.action));
    },
  );

  handle<FindRequest>("findbar:executeFind", async ({ find }, context, request, { window }) => {
    const { tabId, text = "", options = {} } = request;
    // An emptied field ends the search and sends no `findbar:onResult`. A step to another hit
    // needs no text, since `navigate` goes on from the running search; it goes back only if
    // `forward` is literally false.
    if (!options.findNext && !text) return act(find.clear(context));
    const result = await act(
      options.findNext
        ? find.navigate(context, options.forward !== false)
        : find.start(context, text),
    );
    window.page.send("findbar:onResult", { tabId, text, ...result, finalUpdate: true });
  });
  handle("findbar:stopFind", ({ find }, context) => act(find.clear(context)));

  handle("siteInfo:getInfo", ({ siteInfo }, context) => siteInfo.getInfo(context));
  handle("siteInfo:clearSiteData", ({ siteInfo }, context) => siteInfo.clearSiteData(context));
  handle<PageRequest & { domain: string }>(
    "siteInfo:deleteDomainCookies",
    ({ siteInfo }, context, { domain }) => siteInfo.deleteDomainCookies(context, domain),
  );
  handle<PageRequest & { permission: string; value: SitePermission }>(
    "siteInfo:setPermission",
    ({ siteInfo }, context, { permission, value }) =>
      siteInfo.setPermission(context, permission, value),
  );
}
