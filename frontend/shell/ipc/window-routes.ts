import type { View, Window } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { WindowSnapshot } from "#shared/types/windows.ts";
import { moveTabToWindow, type TabMove } from "../browser/move-tab-to-window.ts";
import type { Shell } from "../shell.ts";
import type { InitialTab } from "../tab-drag/initial-tabs.ts";
import { getWindowAppearance } from "../windows/window-appearance.ts";

interface NewWindow {
  userId?: string;
  initialTab?: InitialTab;
}

export function registerWindowRoutes(shell: Shell) {
  registerWindowLifecycleRoutes(shell);
  registerWindowStateRoutes(shell);
  registerDebugWindowRoutes(shell);
}

function registerWindowLifecycleRoutes(shell: Shell) {
  const { calls, closedWindows, registry, initialTabs, windowSessions } = shell;
  const { tovaneEnv } = shell.environment;

  calls.handle<NewWindow>("window:create", (_, request) => {
    const { userId, initialTab } = request ?? {};
    // Else it would open in the space that was entered last, in whichever window.
    const { id } = registry.create({
      tovaneEnv,
      userId,
      currentSpaceId: initialTab?.sourceSpaceId,
    });
    if (initialTab) initialTabs.queueInitialTabForWindow(id, initialTab);
    return id;
  });
  calls.handle("window:list", () => [
    ...registry.getAll().map(({ id, window }) => ({ id, title: window.getTitle() })),
    // No page may delete what these have stored.
    ...[...windowSessions.unopenedIds, ...closedWindows.ids].map((id) => ({
      id,
      title: "",
      isClosed: true,
    })),
  ]);
  calls.handle<TabMove>("browser:moveTabToWindow", ({ sender }, move = { tabId: "" }) =>
    moveTabToWindow(shell, calls.resolveWindow(sender), move),
  );
  calls.registerWindowIpc("browser:requestMemoryPoll", (window) => window.browserTabs.pollMemory());
}

function registerWindowStateRoutes(shell: Shell) {
  const { calls, environment, closedWindows } = shell;
  calls.answerSync("window:getIdSync", (window) => window?.id ?? "");
  calls.answerSync("window:getAppearanceSync", () => getWindowAppearance(environment.platform));
  calls.answerSync("window:getInitialSpaceSync", (window) => window?.currentSpaceId ?? null);
  calls.answerSync("window:getTabsFromSync", (window) => window?.tabsFrom ?? null);
  calls.registerWindowIpcOneWay<{ spaceId?: string | null }>(
    "window:setCurrentSpace",
    (window, _, report) => {
      window.currentSpaceId = report?.spaceId ?? null;
    },
  );

  calls.registerWindowIpcOneWay<WindowSnapshot>("window:notifySnapshot", (window, _, snapshot) => {
    window.tabsFrom = null;
    const userId = snapshot?.userId;
    // Who logs out in one window is still there in the others for a moment.
    if (userId && !shell.getAccountsRegistry().getToken(userId)) return;
    closedWindows.setCurrentSnapshot(window.id, snapshot);
  });
  calls.handle("window:getRecentlyClosed", () => closedWindows.getRecentlyClosed());
  calls.handle<string>("window:forgetClosed", (_, userId) =>
    closedWindows.forgetUser(String(userId)),
  );
  calls.handle<{ sessionId?: string | null }>("window:restoreClosed", (_, request) =>
    closedWindows.restore(request?.sessionId),
  );
}

function registerDebugWindowRoutes(shell: Shell) {
  const { appIdentities, calls, environment, registry } = shell;
  calls.handle("debug:childViewStack", ({ sender }) => {
    const window = calls.resolveWindow(sender)?.window;
    return window && !window.isDestroyed() ? viewStackOf(window) : { error: "no window" };
  });
  calls.handle("debug:appIdentityForUrl", (_, url) => appIdentities.tokenForUrl(String(url)));
  calls.handle(
    "debug:createWindow",
    () => registry.create({ tovaneEnv: environment.tovaneEnv }).id,
  );
}

function viewStackOf(window: Window) {
  const { width, height } = window.getContentBounds();
  const stack = window.content.children.map(describeView);
  return { contentBounds: { width, height }, count: stack.length, stack };
}

/** A view that is gone throws at every question. */
function describeView(view: View, idx: number) {
  return {
    idx,
    bounds: attempt(() => view.getBounds()) ?? null,
    url: attempt(() => view.page.getURL()) ?? null,
    title: attempt(() => view.page.getTitle()) ?? null,
    wcId: view.page.id,
    destroyed: view.page.isDestroyed(),
  };
}
