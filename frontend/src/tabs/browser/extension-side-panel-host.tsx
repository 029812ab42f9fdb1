/*
 * Docks an extension's side panel beside the page, with a title, a close button and an empty place
 * for the native view. A layout effect ties that place to the view that belongs to this tab. Focus
 * that reaches the place is passed on to the extension's page.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { SidePanels } from "#shared/runtime/browser/extensions/side-panels.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { bindNativeView } from "../native-view/bind-native-view.ts";
import { ToolbarButton } from "./toolbar/toolbar-button.tsx";

const Dock = styled.aside`
  display: flex;
  flex: none;
  flex-direction: column;
  width: min(360px, 50%);
  border-left: 1px solid var(--border);
  background: var(--browser-frame-bg);
`;

const Header = styled.header`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  padding: ${spacing.xs}px ${spacing.xs}px ${spacing.xs}px ${spacing.lg}px;
  font-size: ${fontSizes.small}px;
`;

/** The extension's page lies above it. */
const Place = styled.div`
  flex: 1;
  min-height: 0;
  outline: none;
`;

interface ExtensionSidePanelHostProps {
  panels: SidePanels;
  browserTabId: string;
}

/** The page that an extension shows beside that of a tab. */
export const ExtensionSidePanelHost = observer(function ExtensionSidePanelHost({
  panels,
  browserTabId,
}: ExtensionSidePanelHostProps) {
  const place = useRef<HTMLDivElement>(null);
  // Runs once the element exists and before the browser paints. What the binding returns is the
  // effect's cleanup, so another tab or panels object releases the old binding before a new one is
  // made.
  useLayoutEffect(() => {
    const { current } = place;
    return current ? bindNativeView(current, panels.viewOf(browserTabId)) : undefined;
  }, [panels, browserTabId]);
  return (
    <Dock
      aria-label={t`Extension side panel`}
      data-region="side-panel"
      data-allow-shell-tab-focus="true"
    >
      <Header>
        {panels.getOpenSidePanelForTab(browserTabId)?.title}
        <ToolbarButton label={t`Close`} onClick={() => panels.closeSidePanel(browserTabId)}>
          <XIcon />
        </ToolbarButton>
      </Header>
      <Place
        ref={place}
        // Tab leads on into the extension's page.
        tabIndex={0}
        onFocus={({ currentTarget }) => {
          // The place gives up the focus at once, so that reaching it again later fires this
          // handler anew.
          currentTarget.blur();
          panels.focusSidePanel(browserTabId);
        }}
      />
    </Dock>
  );
});
