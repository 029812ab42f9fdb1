import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import type { Rect } from "#platform/desktop/contract.ts";
import { unwrap } from "../browser/browser-engine-host.ts";
import type { TabPlacement } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { ExtensionPopup } from "./extension-popup.ts";

/** The press that begins a click has closed the popup already. */
const samePressMs = 500;

const popups = new WeakMap<ShellWindow, { popup: ExtensionPopup; closedAt?: number }>();

/** A second press on the button closes what the first has opened. */
export async function pressExtensionAction(
  shell: Shell,
  placement: TabPlacement,
  extension: InstalledExtension,
  anchor: Rect,
) {
  const { clock, browser } = shell;
  const { partition, shellWindow, browserTabId } = placement;
  const last = popups.get(shellWindow);
  last?.popup.close();
  const isSame = last?.popup.extension.browserExtensionId === extension.browserExtensionId;
  if (isSame && clock.now - (last.closedAt ?? 0) < samePressMs) return;

  const { extensions } = browser.engine;
  const click = { browserTabId };
  const pressed = await extensions.handleActionClick(
    partition,
    extension.browserExtensionId,
    click,
  );
  const { popupUrl: url } = unwrap(pressed);
  if (!url) {
    if (shell.sidePanels.opensOnActionClick(extension)) shell.sidePanels.open(placement, extension);
    return;
  }
  const shown: { popup: ExtensionPopup; closedAt?: number } = {
    popup: new ExtensionPopup(shell, {
      placement,
      extension,
      url,
      anchor,
      onClose() {
        shown.closedAt = clock.now;
      },
    }),
  };
  popups.set(shellWindow, shown);
}
