/*
 * Builds the toolbar's menu from the tab's `menuItems` and carries out the row that is chosen. The
 * available items become native menu rows through `rowsOf`; the menu answers with a row's id, and
 * that id picks the function in `actions`. The tab keeps whether the menu is open, which the
 * button shows as its selected look.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeVerticalIcon } from "@phosphor-icons/react/DotsThreeVertical";
import { observer } from "mobx-react-lite";
import { useRef } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import type { BrowserMenuItem } from "#shared/runtime/browser/tab/toolbar-menu.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { DropdownMenuTrigger } from "../../../components/menu/native-menu-triggers.tsx";
import { roundedRect } from "../../../components/overlay/rounded-rect.ts";
import { runtime } from "../../../runtime.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

/** The menu of everything that can be done with a page and around it. */
export const BrowserMenuButton = observer(function BrowserMenuButton({ tab }: { tab: BrowserTab }) {
  const button = useRef<HTMLButtonElement>(null);
  // The keys must match the ids of the rows, since an id without an entry here is passed over in
  // silence.
  const actions: Record<string, () => void> = {
    newTab: () => tab.openNewTabFromMenu(),
    newIncognitoTab: () => tab.openNewTabFromMenu({ incognito: true }),
    history: () => tab.openHistoryTab(),
    toggleBookmarksBar: () => runtime.bookmarks.toggleBarVisible(),
    downloads: () => tab.openDownloadsFromMenu(),
    // The button is measured only when the row is chosen, so the rectangle fits its place at that
    // time; without a mounted button nothing happens.
    extensions: () => button.current && tab.openExtensionsMenuFromMenu(roundedRect(button.current)),
    find: () => tab.openFind(),
    discussWithAi: () => tab.discussWithAi(),
    zoomIn: () => tab.zoomIn(),
    zoomOut: () => tab.zoomOut(),
    zoomReset: () => tab.zoomReset(),
    addExtension: () => tab.browser.openExtensionInstallPrompt(tab.browserTabId, tab.url),
    openDevTools: () => tab.openDevToolsFromMenu(),
    settings: () => tab.openSettingsTab(),
  };
  // Separators go through this filter too, so they need `available` as well.
  const offered = tab.menuItems.filter(({ available }) => available);
  return (
    <DropdownMenuTrigger
      align="end"
      items={offered.flatMap((item) => rowsOf(item, tab.zoomPercent))}
      onSelect={(id) => actions[id]?.()}
      onOpenChange={(open) => (open ? tab.openMenu() : tab.closeMenu())}
    >
      <ToolbarButton ref={button} label={t`Menu`} selected={tab.menuOpen}>
        <DotsThreeVerticalIcon size={16} weight="bold" />
      </ToolbarButton>
    </DropdownMenuTrigger>
  );
});

/**
 * One item can give several rows: what is neither a separator nor an action becomes the three zoom
 * rows, which bring their own ids and labels. With a zoom of 110 the last one reads "Reset zoom
 * (110%)".
 */
function rowsOf({ id, label, shortcut, kind }: BrowserMenuItem, zoom: number): NativeMenuItem[] {
  if (kind === "separator") return [{ type: "separator" }];
  if (kind === "action") return [{ type: "item", id, label, shortcut }];
  return [
    { type: "item", id: "zoomIn", label: t`Zoom in`, shortcut: "⌘+" },
    { type: "item", id: "zoomOut", label: t`Zoom out`, shortcut: "⌘-" },
    { type: "item", id: "zoomReset", label: t`Reset zoom (${zoom}%)`, shortcut: "⌘0" },
  ];
}
