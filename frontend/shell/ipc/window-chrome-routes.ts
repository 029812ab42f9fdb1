/*
 * Lets a page that draws its own title bar read and steer the window it lies in. The window is
 * found from the sender, so no request names one. Closing goes through quitConfirmation instead of
 * straight to the window.
 */
import type { Window } from "#platform/desktop/contract.ts";
import type { Shell } from "../shell.ts";

/** What a title bar and its buttons would do; the page draws these itself. */
export function registerWindowChromeRoutes(shell: Shell) {
  const { calls, host, environment, quitConfirmation } = shell;
  calls.registerWindowIpc("window:getId", ({ id }) => id);
  calls.registerWindowIpc("window:getAwayMs", ({ awayMs }) => awayMs);
  calls.registerWindowIpc<{ title?: unknown }>("window:setTitle", ({ window }, _, request) => {
    // Anything but a string leaves the title as it is, and a blank one falls back to the program's
    // name.
    if (typeof request?.title === "string") window.setTitle(request.title.trim() || "Tovane");
  });
  calls.registerWindowIpc("window:minimize", ({ window }) => window.minimize());
  calls.registerWindowIpc("window:toggleFullScreen", ({ window }) =>
    window.setFullScreen(!window.isFullScreen()),
  );
  calls.registerWindowIpc("window:toggleMaximize", ({ window }) => toggleMaximize(window));
  calls.registerWindowIpc("window:close", ({ window }) => quitConfirmation.closeWindow(window));
  calls.registerWindowIpc("window:titleBarDoubleClick", ({ window }) => {
    const isMac = environment.platform === "darwin";
    // The preference is read on macOS only; elsewhere the action is null and a double click
    // toggles maximizing.
    const action = isMac ? host.system.preference("AppleActionOnDoubleClick") : null;
    if (action === "Minimize") window.minimize();
    else toggleMaximize(window);
  });
}

function toggleMaximize(window: Window) {
  if (window.isMaximized()) window.unmaximize();
  else window.maximize();
}
