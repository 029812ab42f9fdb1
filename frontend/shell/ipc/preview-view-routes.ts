/*
 * Registers the channels by which a window's page creates, shows, moves and steers app views. Two
 * helpers carry most of them: one demands a request and passes it to the calling window's tab
 * manager, the other also finds the tab's view and acts on its page. Where an operation returns
 * nothing, the page gets a plain ok. Creating, resizing and suspending are registered directly, as
 * they treat a missing request differently.
 */
import type { Rect, WebContents } from "#platform/desktop/contract.ts";
import type { KeptPage } from "#shared/runtime/browser/page-scripts/page-forms.ts";
import { togglePageTools } from "../menus/application-menu.ts";
import type { Shell } from "../shell.ts";
import type { AppTabsManager, NewAppView } from "../views/app-tabs-manager.ts";
import { APP_SERVICE_WORKER_UPDATE_SCRIPT } from "../views/page-scripts.ts";
import type { SuspensionRequest } from "./view-suspensions.ts";

interface ViewRequest {
  tabId: string;
  bounds?: Rect;
  url?: string;
  name?: string;
  comesBack?: boolean;
  page?: KeptPage;
}

const done = { ok: true };

/** By which a window's page shows apps in views of their own. */
export function registerPreviewViewRoutes({ calls, viewSuspensions }: Shell) {
  // Only null and undefined become the plain ok; any other result, a promise included, goes back
  // as the page's answer. A missing request throws, so the call rejects.
  const handle = (
    operation: string,
    answer: (views: AppTabsManager, request: ViewRequest) => unknown,
  ) =>
    calls.registerWindowIpc<ViewRequest>(`app:${operation}`, ({ appTabs }, _, request) => {
      if (!request) throw new Error(`"app:${operation}" needs a tab.`);
      return answer(appTabs, request) ?? done;
    });
  /** A tab without a view has nothing to do it in. */
  const handleInPage = (
    operation: string,
    run: (page: WebContents, request: ViewRequest) => void,
    error?: string,
  ) =>
    handle(operation, ({ views }, request) => {
      // Without a view the answer is still ok, unless the operation was registered with an error
      // text. What `run` returns is ignored.
      const view = views.get(request.tabId);
      if (view) run(view.page, request);
      else if (error) return { ok: false, error };
      return done;
    });

  // A missing request is allowed here and becomes an empty one.
  calls.registerWindowIpc<NewAppView>("app:createView", ({ appTabs }, _, request) =>
    appTabs.createView(request ?? {}),
  );
  handle("destroyView", (views, { tabId }) => views.destroyView(tabId));
  handle("showView", (views, { tabId }) => views.showView(tabId));
  handle("asksBeforeLeaving", (views, { tabId, comesBack }) =>
    views.asksBeforeLeaving(tabId, comesBack),
  );
  handle("setName", (views, { tabId, name }) => views.setName(tabId, name ?? ""));
  handle("readPage", (views, { tabId }) => views.readPage(tabId));
  // Without a kept page nothing is taken over, and the answer is ok.
  handle("takeOverPage", (views, { tabId, page }) => page && views.takeOverPage(tabId, page));
  handle("hideView", (views, { tabId }) => views.hideView(tabId));
  // Takes a partial request and answers a bad one with an error instead of throwing. The last
  // check is for null, whose typeof is also "object".
  calls.registerWindowIpc<Partial<ViewRequest>>("app:resize", ({ appTabs }, _, request) => {
    const { tabId, bounds } = request ?? {};
    if (typeof tabId !== "string" || typeof bounds !== "object" || !bounds)
      return { ok: false, error: "tabId and bounds required" };
    appTabs.resize(tabId, bounds);
    return done;
  });
  calls.registerWindowIpcOneWay<SuspensionRequest>(
    "app:setActiveViewSuspended",
    (window, _, request) => {
      if (!request) return;
      // The suspension logic decides whether and with what to call back; the callback ties the
      // change to the tabs of the window that sent it.
      viewSuspensions.handleSetActiveViewSuspended(window, request, (...change) =>
        window.appTabs.setActiveViewSuspended(...change),
      );
    },
  );

  // The load isn't awaited, so ok means that it was asked for, not that the page has loaded.
  handle("loadURL", (views, { tabId, url }) => {
    if (url) void views.reload(tabId, url);
  });
  handle("reload", (views, { tabId }) => void views.reload(tabId));
  handleInPage("stop", (page) => page.stop());
  // History is checked first, so with nowhere to go the call does nothing and still gets ok.
  handleInPage("goBack", (page) => page.canGoBack() && page.goBack());
  handleInPage("goForward", (page) => page.canGoForward() && page.goForward());
  handleInPage("openDevTools", togglePageTools, "no view");
  // The answer doesn't wait for the script, so its failure is swallowed here rather than left as
  // an unhandled rejection.
  handleInPage(
    "requestServiceWorkerUpdate",
    (page) => void page.executeJavaScript(APP_SERVICE_WORKER_UPDATE_SCRIPT).catch(() => {}),
    "view not found",
  );
}
