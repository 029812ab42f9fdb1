/*
 * Puts together and pops up the menu for an extension's button. The extension's own items come
 * first, taken from the runtime of the partition, and the shell's entries follow. Choosing one of
 * the shell's entries changes nothing here: it sends an action to the client's renderer, with the
 * ids of the extension and the tab, and the client acts on it.
 */
import type { InstalledExtension } from "#platform/browser-engine/contract.ts";
import type { MenuItem } from "#platform/desktop/contract.ts";
import type {
  ExtensionActionMenuAction,
  ExtensionMenuRequest,
} from "#shared/types/extension-bridge.ts";
import { webAddress } from "#shared/url/web-address.ts";
import type { TabPlacement } from "../browser/tab-placements.ts";
import { joinGroups, MenuEntries } from "../menus/menu-entries.ts";
import type { Shell } from "../shell.ts";
import { actionOf } from "./partition-extensions.ts";

type SendAction = (action: ExtensionActionMenuAction) => void;

/** What a right click on the button of an extension offers: its own items, and then what can be done with it. */
export function showExtensionActionContextMenu(
  shell: Shell,
  { partition, shellWindow }: TabPlacement,
  { browserTabId, browserExtensionId, isPinned, x, y }: ExtensionMenuRequest,
) {
  const { host, menuLabels, browser } = shell;
  const entries = new MenuEntries(menuLabels, host.system);
  const sendAction: SendAction = (action) =>
    shellWindow.browserTabs.sendToRenderer("browser:onExtensionActionMenuAction", {
      browserExtensionId,
      browserTabId,
      action,
    });

  // A partition that isn't listed gives an empty list, so no extension is found below. The menu
  // then shrinks to removal, and unpinning if the button is pinned.
  const running = browser.extensionPartitions.includes(partition)
    ? browser.engine.extensions.listPartition(partition)
    : [];
  // An extension that can't be had on this device can still be removed.
  const extension = running.find((one) => one.browserExtensionId === browserExtensionId);
  const unpin = entries.of("unpinExtension", () => sendAction({ type: "unpin" }));
  const reset = entries.of("resetExtensionData", () => sendAction({ type: "resetData" }));
  const remove = entries.of("removeExtension", () => sendAction({ type: "remove" }));
  host.menus.popup({
    items: joinGroups([
      extension ? ownItems(shell, partition, extension, browserTabId) : [],
      [
        ...(extension ? pagesOf(shell, entries, extension, sendAction) : []),
        ...(isPinned ? [unpin] : []),
      ],
      [...(extension ? [reset] : []), remove],
    ]),
    window: shellWindow.window,
    x: Math.round(x),
    y: Math.round(y),
  });
}

function ownItems(
  { browser }: Shell,
  partition: string,
  { extensionId }: InstalledExtension,
  browserTabId: string,
): MenuItem[] {
  const { contextMenus } = browser.engine.extensions.runtimeHandle(partition);
  // An item that names no contexts counts as having none and is left out. One for "page" alone is
  // dropped too, while "action" or "all" among its contexts is enough to keep it.
  return contextMenus.template(extensionId, {
    filterItem: ({ contexts = [] }) => contexts.some((context) => /^(action|all)$/.test(context)),
    clicked: { browserTabId },
  });
}

function pagesOf(
  { menuLabels }: Shell,
  entries: MenuEntries,
  extension: InstalledExtension,
  sendAction: SendAction,
): MenuItem[] {
  const { homepageUrl, optionsPath } = actionOf(extension);
  const url = webAddress(homepageUrl);
  const manage = entries.of("manageExtension", () => sendAction({ type: "manage" }));
  // The entry stays visible but greyed out when the extension has neither an options page nor a
  // usable home page address.
  const items = [{ ...manage, enabled: Boolean(optionsPath || url) }];
  // Without a web address there is no host to name in the label, so the visit entry is missing
  // altogether.
  if (!url) return items;
  const label = menuLabels.visitSiteLabel(new URL(url).host);
  return [{ label, click: () => sendAction({ type: "openUrl", url }) }, ...items];
}
