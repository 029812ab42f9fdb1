import type { Shell } from "../shell.ts";
import type { SuspensionRequest } from "./view-suspensions.ts";

export function registerBrowserRoutes({ calls, viewSuspensions }: Shell) {
  calls.registerWindowIpcOneWay("browser:boot-overlay-shown", (window) => {
    window.reveal();
    for (const views of [window.browserTabs, window.appTabs]) {
      views.setActiveViewSuspended("boot-overlay", true);
    }
  });

  calls.registerWindowIpcOneWay<SuspensionRequest>(
    "browser:setActiveViewSuspended",
    (window, _, request) => {
      if (!request) return;
      viewSuspensions.handleSetActiveViewSuspended(window, request, (...change) =>
        window.browserTabs.setActiveViewSuspended(...change),
      );
    },
  );

  calls.registerWindowIpcOneWay<{ color?: unknown }>(
    "shell:setAppFrameUnderlay",
    (window, _, request) => window.setAppFrameUnderlayColor(request?.color),
  );
}
