import type { Rect } from "#platform/desktop/contract.ts";
import { recordOf, textOf } from "#shared/json.ts";
import { BrowserControl } from "../browser/browser-control.ts";
import { serveDevice } from "../browser/serve-device.ts";
import type { Shell } from "../shell.ts";
import type { SuspensionRequest } from "./view-suspensions.ts";

/** By which a window's client opens web pages, and says where they lie. */
export function registerBrowserRoutes(shell: Shell) {
  const { calls, viewSuspensions } = shell;
  const control = new BrowserControl(shell);
  serveDevice(shell, control);
  for (const family of ["engine", "product"]) {
    calls.registerWindowIpc<{ method?: unknown; params?: unknown }>(
      `browser:${family}`,
      (_, __, request) => {
        const method = textOf(request?.method) ?? "";
        const run = method.startsWith(`browser.${family}.`) && control.find(method);
        if (!run) throw new Error(`Unsupported browser ${family} method: ${request?.method}`);
        return run(recordOf(request?.params));
      },
    );
  }

  calls.registerWindowIpc<{ tabId?: string; bounds?: Rect }>(
    "browser:setBounds",
    ({ browserTabs }, _, { tabId, bounds } = {}) => {
      if (!tabId || !bounds) throw new Error("Browser bounds require tabId and bounds");
      browserTabs.resize(tabId, bounds);
    },
  );

  calls.registerWindowIpcOneWay("browser:boot-overlay-shown", (window) => {
    window.reveal();
    for (const views of window.viewManagers) {
      views.setActiveViewSuspended("boot-overlay", true);
    }
  });

  calls.registerWindowIpcOneWay<SuspensionRequest>(
    "browser:setActiveViewSuspended",
    (window, _, request) => {
      if (!request) return;
      viewSuspensions.handleSetActiveViewSuspended(window, request, (...change) => {
        window.browserTabs.setActiveViewSuspended(...change);
        window.browserSidePanel.setActiveViewSuspended(...change);
      });
    },
  );

  calls.registerWindowIpcOneWay<{ color?: unknown }>(
    "shell:setAppFrameUnderlay",
    (window, _, request) => window.setAppFrameUnderlayColor(request?.color),
  );
}
