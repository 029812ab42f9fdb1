import type { ExtensionsBridge, OmniboxBridge } from "#shared/types/extension-bridge.ts";
import type { RestingTabs } from "#shared/types/extensions.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

type Input<Name extends keyof OmniboxBridge> = Parameters<OmniboxBridge[Name]>[0];
type Command = Parameters<ExtensionsBridge["fireExtensionCommand"]>[0];

/** Keys and texts that a window's client has for the extensions of its space. */
export function registerExtensionInputRoutes(shell: Shell) {
  const { browser, calls, extensions } = shell;
  const runtimeOf = (shellWindow: ShellWindow) =>
    browser.engine.extensions.runtimeHandle(extensions.partitionOf(shellWindow) ?? "");

  calls.registerWindowIpcOneWay<RestingTabs>(
    "browser:setRestingTabs",
    (window, _, told) => told && shell.restingTabs.set(window, told),
  );
  calls.registerWindowIpcOneWay<Command>("browser:extension-fire-command", (window, _, pressed) => {
    if (!pressed) return;
    const { extensionId, command, browserTabId } = pressed;
    if (command.startsWith("_execute_")) void pressButton(shell, window, pressed);
    else runtimeOf(window).commands.fire(extensionId, command, browserTabId);
  });

  calls.registerWindowIpc<Input<"start">>("browser:omniboxInputStarted", (window, _, input) => {
    const { omnibox } = runtimeOf(window);
    const extensionId = input?.extensionId ?? "";
    omnibox.notifyInputStarted(extensionId);
    return omnibox.getDefaultSuggestion(extensionId);
  });
  calls.registerWindowIpc<Input<"change">>("browser:omniboxInputChanged", (window, _, input) =>
    runtimeOf(window).omnibox.notifyInputChanged(input?.extensionId ?? "", input?.text ?? ""),
  );
  calls.registerWindowIpcOneWay<Input<"enter">>(
    "browser:omniboxInputEntered",
    (window, _, input) => {
      if (!input) return;
      const { extensionId, text, disposition } = input;
      runtimeOf(window).omnibox.notifyInputEntered(extensionId, text, disposition);
    },
  );
  calls.registerWindowIpcOneWay<Input<"cancel">>(
    "browser:omniboxInputCancelled",
    (window, _, input) =>
      input && runtimeOf(window).omnibox.notifyInputCancelled(input.extensionId),
  );
}

/** Such a command stands for the extension's button. What that opens comes at the corner of the page, below the toolbar. */
async function pressButton(
  shell: Shell,
  { browserTabs }: ShellWindow,
  { extensionId, browserTabId }: Command,
) {
  const placement = browserTabs.find(browserTabId ?? "");
  const bounds = browserTabs.boundsByTabId.get(browserTabId ?? "");
  if (!placement || !bounds) return;
  const { partition } = placement;
  const extension = shell.browser.engine.extensions.extensionForRuntimeId(partition, extensionId);
  const corner = { x: bounds.x + bounds.width, y: bounds.y, width: 0, height: 0 };
  const { pressExtensionAction } = await import("../extensions/press-action.ts");
  await pressExtensionAction(shell, placement, extension, corner);
}
