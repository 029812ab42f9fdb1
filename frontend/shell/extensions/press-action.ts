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
  const opened = await tellOfPress(shell, placement, extension).catch((error) => {
    press.isOpening = false;
    throw error;
  });
  const { popupUrl: url, opensPanel } = opened;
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
  if (opensPanel) sidePanels.open(placement, extension);
}

async function tellOfPress(
  { browser, sidePanels }: Shell,
  { partition, browserTabId }: TabPlacement,
  extension: InstalledExtension,
) {
  const click = { browserTabId, hasPanel: sidePanels.isThereFor(extension, browserTabId) };
  const { extensions } = browser.engine;
  return unwrap(await extensions.handleActionClick(partition, extension.browserExtensionId, click));
}
