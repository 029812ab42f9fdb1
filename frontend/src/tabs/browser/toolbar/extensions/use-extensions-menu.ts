/*
 * Keeps the extensions menu on screen in step with the tab, and passes what is pressed in it to
 * the tab's browser. The fields are worked out from the tab in each render while the menu is open,
 * and an action comes back with the id of its extension. Closing goes through the tab, which holds
 * the open state.
 */
import { t } from "@lingui/core/macro";
import type { RefObject } from "react";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { webAddress } from "#shared/url/web-address.ts";
import { isWebStoreUrl } from "#shared/url/web-store.ts";
import type { DismissGuard } from "../../../../components/overlay/dismiss-guard.ts";
import { roundedRect } from "../../../../components/overlay/rounded-rect.ts";
import { useOwnPanel } from "../../../../components/overlay/use-own-panel.ts";
import type {
  ExtensionsMenuAction,
  ExtensionsMenuFields,
} from "../../../../overlay/browser/extensions-menu.tsx";
import { runtime } from "../../../../runtime.ts";
import type { TabWithExtensions } from "./tab-with-extensions.ts";

/** Shows the menu while the tab says so. Another menu may have opened it, and then it hangs from there. */
export function useExtensionsMenu(
  tab: TabWithExtensions,
  button: RefObject<HTMLElement | null>,
  dismissals: DismissGuard,
) {
  const { extensionsMenuAnchor, extensionsMenuOpen } = tab;
  // Built only while the menu is open. This happens during the caller's render, so a caller that
  // is an observer draws again when the extensions or the address change.
  const contentProps = extensionsMenuOpen ? { ...fieldsFor(tab) } : {};
  useOwnPanel({
    open: extensionsMenuOpen,
    anchor: button,
    kind: "popover",
    describe(id) {
      // The tab's anchor wins over the button. With neither there is nothing to hang from, and no
      // panel is described.
      const anchor = extensionsMenuAnchor ?? (button.current && roundedRect(button.current));
      return (
        anchor && {
          id,
          kind: "popover",
          label: t`Extensions`,
          contentKey: PanelContentKey.ExtensionsMenu,
          contentProps,
          anchor,
          align: "end",
        }
      );
    },
    liveFields: { contentProps },
    onAction: (action) => act(tab, action as ExtensionsMenuAction, button.current),
    onClose(reason) {
      // Only a dismissal is noted in the guard, for the button to ask about at its next click. The
      // tab is told of the closing whatever the reason.
      if (reason === "dismiss") dismissals.noteDismissed();
      tab.closeExtensionsMenu();
    },
  });
}

function fieldsFor({ browser, url }: TabWithExtensions): ExtensionsMenuFields {
  const site = webAddress(url);
  // There they do nothing, whatever the user lets them.
  const isInStore = isWebStoreUrl(url, runtime.api.baseUrl);
  return {
    currentSiteLabel: site ? new URL(site).host : null,
    extensions: browser.extensionActions.map((extension) => ({
      ...extension,
      currentSiteAllowed:
        !isInStore && browser.isExtensionAllowedOnUrl(extension.browserExtensionId, url),
    })),
  };
}

function act(tab: TabWithExtensions, action: ExtensionsMenuAction, button: HTMLElement | null) {
  const { browser, browserTabId, url } = tab;
  const { browserExtensionId } = action;
  // Measured when the action arrives. It is null without a button, and then no popup opens.
  const place = button && roundedRect(button);
  switch (action.type) {
    case "openPopup":
      if (place) void browser.toggleExtensionPopup(browserTabId, browserExtensionId, place);
      return;
    case "togglePin":
      void browser.setExtensionPinned(browserExtensionId, action.pinned);
      return;
    case "setSiteAccess":
      void browser.setExtensionSiteAccessMode(browserExtensionId, action.mode, url);
      return;
    // Uses the button's lower right corner: at x 900 and y 8, with a size of 28 by 28, the menu
    // goes to 928, 36. Without a button the point in the action is used.
    case "showContextMenu": {
      // Beside the button, since the menu that was pressed lies in a page of its own.
      const x = place ? place.x + place.width : action.x;
      const y = place ? place.y + place.height : action.y;
      void browser.showExtensionActionContextMenu({ browserTabId, browserExtensionId, x, y });
    }
  }
}
