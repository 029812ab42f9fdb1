import { useEffect } from "react";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { spacing } from "../../../components/tokens/sizes.ts";
import { AddressBox } from "./address/address-box.tsx";
import { BookmarkStar } from "./bookmark-star.tsx";
import { BrowserMenuButton } from "./browser-menu-button.tsx";
import { DownloadIndicator } from "./downloads-button.tsx";
import { ExtensionToolbarActions } from "./extensions/extension-toolbar-actions.tsx";
import { NavigationButtons } from "./navigation-buttons.tsx";
import { ShieldButton } from "./shield-button.tsx";

const Row = styled.header`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.sm}px;
  height: 48px;
  padding: 0 ${spacing.md}px;
  border-bottom: 1px solid var(--border);
`;

interface BrowserToolbarProps {
  tab: BrowserTab;
  /** The page gets the keyboard, and may still be on its way. */
  onLeave(): void;
}

/** Reads nothing of the tab itself: each control draws itself again for what it shows. */
export function BrowserToolbar({ tab, onLeave }: BrowserToolbarProps) {
  // A toolbar that comes back after a page had the whole window begins without a panel.
  useEffect(() => () => tab.closeAllPanels(), [tab]);
  return (
    <Row data-browser-toolbar={tab.id}>
      <NavigationButtons tab={tab} />
      <AddressBox tab={tab} onLeave={onLeave} />
      <ExtensionToolbarActions tab={tab} />
      <BookmarkStar tab={tab} />
      <ShieldButton tab={tab} />
      <DownloadIndicator tab={tab} />
      <BrowserMenuButton tab={tab} />
    </Row>
  );
}
