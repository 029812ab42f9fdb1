import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import type { Rect } from "#platform/desktop/contract.ts";
import { unwrap } from "../browser/browser-engine-host.ts";
import type { TabPlacement } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { ExtensionPopup } from "./extension-popup.ts";

/** The press that begins a click has closed the popup already. */
const samePressMs = 500;

interface Press {
  browserExtensionId: string;
  /** From the press on until there is something to see. */
  isOpening: boolean;
  popup: ExtensionPopup | null;
  closedAt: number;
}

/** On the buttons of each window, the last one. */
const presses = new WeakMap<ShellWindow, Press>();

/** A second press on the button closes what the first has opened. */
export async function pressExtensionAction(
  shell: Shell,
  placement: TabPlacement,
  extension: InstalledExtension,
  anchor: Rect,
) {
  const { clock, sidePanels } = shell;
  const { shellWindow } = placement;
  const { browserExtensionId } = extension;
  const last = presses.get(shellWindow);
  const isSame = last?.browserExtensionId === browserExtensionId;
  // A double click means one.
  if (isSame && last.isOpening) return;
  last?.popup?.close();
  if (isSame && clock.now - last.closedAt < samePressMs) return;

  const press: Press = {
    browserExtensionId,
    isOpening: true,
    popup: null,
    closedAt: Number.NEGATIVE_INFINITY,
  };
  presses.set(shellWindow, press);
  const url = await askForPopup(shell, placement, browserExtensionId).catch((error) => {
    press.isOpening = false;
    throw error;
  });
  // The user may have pressed another one meanwhile.
  if (url && presses.get(shellWindow) === press) {
    press.popup = new ExtensionPopup(shell, {
      placement,
      extension,
      url,
      anchor,
      onShow() {
        press.isOpening = false;
      },
      onClose() {
        press.isOpening = false;
        press.closedAt = clock.now;
      },
    });
    return;
  }
  press.isOpening = false;
  if (!url && sidePanels.opensOnActionClick(extension)) sidePanels.open(placement, extension);
}

/** Without a popup the extension hears of the press. */
async function askForPopup(
  { browser }: Shell,
  { partition, browserTabId }: TabPlacement,
  browserExtensionId: string,
): Promise<string | null> {
  const { extensions } = browser.engine;
  const click = { browserTabId };
  return unwrap(await extensions.handleActionClick(partition, browserExtensionId, click)).popupUrl;
}
