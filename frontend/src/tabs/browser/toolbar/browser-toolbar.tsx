import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type FocusEvent, useEffect } from "react";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { ContextMenuTrigger } from "../../../components/menu/native-menu-triggers.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { AddressBox } from "./address/address-box.tsx";
import { BookmarkStar } from "./bookmark-star.tsx";
import { BrowserMenuButton } from "./browser-menu-button.tsx";
import { DownloadIndicator } from "./downloads-button.tsx";
import { ExtensionToolbarActions } from "./extensions/extension-toolbar-actions.tsx";
import { NavigationButtons } from "./navigation-buttons.tsx";
import { ShieldButton } from "./shield-button.tsx";
import { usePageKeyboard } from "./use-page-keyboard.ts";

/** In a narrow pane what does not fit is out of sight, until it is scrolled or the keyboard comes there. */
const Row = styled.header`
  display: flex;
  align-items: center;
  gap: ${spacing.xs}px;
  height: 40px;
  padding: 0 ${spacing.field}px;
  overflow: auto hidden;
  scroll-padding-right: 70px;
  scrollbar-width: none;
`;

/** Stays at the end, and covers what does not fit: a file on its way is in sight in the narrowest pane. */
const LastPlace = styled.div`
  display: flex;
  gap: ${spacing.xs}px;
  position: sticky;
  right: -${spacing.field}px;
  z-index: 1;
  flex: none;
  margin-right: -${spacing.field}px;
  padding-right: ${spacing.field}px;
  background: var(--browser-frame-bg);
`;

interface BrowserToolbarProps {
  tab: BrowserTab;
  /** The page gets the keyboard, and may still be on its way. */
  onLeave(): void;
}

/** Reads nothing of the tab itself: each control draws itself again for what it shows. */
export const BrowserToolbar = observer(function BrowserToolbar(props: BrowserToolbarProps) {
  const { tab, onLeave } = props;
  const { bookmarks } = runtime;
  // After a page had the whole window, the toolbar comes back without a panel.
  useEffect(() => () => tab.closeAllPanels(), [tab]);
  const label = bookmarks.showBar ? t`Hide bookmarks bar` : t`Show bookmarks bar`;
  return (
    <ContextMenuTrigger
      items={[{ type: "item", id: "toggle-bookmarks-bar", label }]}
      onSelect={() => bookmarks.toggleBarVisible()}
    >
      <Row
        data-browser-toolbar={tab.id}
        data-allow-shell-tab-focus="true"
        {...usePageKeyboard(tab)}
        onBlur={showStart}
      >
        <NavigationButtons tab={tab} />
        <AddressBox tab={tab} onLeave={onLeave} />
        <ExtensionToolbarActions tab={tab} />
        <BookmarkStar tab={tab} />
        <ShieldButton tab={tab} />
        <LastPlace>
          <DownloadIndicator tab={tab} />
          <BrowserMenuButton tab={tab} />
        </LastPlace>
      </Row>
    </ContextMenuTrigger>
  );
});

/** Once the keyboard has gone elsewhere. A panel gives it back to its button. */
function showStart({ currentTarget: row }: FocusEvent) {
  if (!row.contains(document.activeElement)) row.scrollLeft = 0;
}
