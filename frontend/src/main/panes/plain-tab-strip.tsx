/*
 * Draws the open tabs of a store as one row that scrolls sideways, in the store's visual order.
 * Clicks call the store, and the row follows from what the store then says; nothing is remembered
 * here. The pill of the active tab is scrolled into view when it becomes active. The right end
 * stays free for the pane controls, which are placed over that corner.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { OpenTab } from "#shared/runtime/tabs/open-tab.ts";
import type { TabsStore } from "#shared/runtime/tabs/tabs-store.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { TabIconView } from "../../components/icon/tab-icon-view.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing, titleStripHeight } from "../../components/tokens/sizes.ts";
import { paneControlsRoom } from "./pane-controls.tsx";

/**
 * The room is handed over as a function, so it is worked out whenever the bar is rendered and not
 * once for good when the module loads.
 */
const Bar = styled.div`
  padding-right: ${paneControlsRoom};
  border-bottom: 1px solid var(--border);
`;

/**
 * One pixel less than the title strip, as the border of the bar takes that one.
 */
const Strip = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.xs}px;
  height: ${titleStripHeight - 1}px;
  padding: 0 ${spacing.md}px;
  overflow: auto hidden;
  scrollbar-width: none;
`;

/**
 * Pills shrink from their natural width, at most 200px, down to 110px. Only when that is not
 * enough does the strip scroll. The look of the active one follows from "aria-selected" on the
 * button inside.
 */
const Pill = styled.div`
  display: flex;
  flex: 0 1 auto;
  align-items: center;
  min-width: 110px;
  max-width: 200px;
  color: var(--text-secondary);
  ${smoothCorners("var(--radius-md)")}

  &:hover,
  &:has([aria-selected="true"]) {
    background: var(--bg-hover);
    color: var(--text-primary);
  }
`;

/**
 * Without the zero minimum width a long title would keep the button wide and push the close button
 * out of the pill.
 */
const Choice = styled.button`
  display: flex;
  flex: 1;
  align-items: center;
  gap: ${spacing.md}px;
  min-width: 0;
  height: 28px;
  padding: 0 ${spacing.field}px;
  border: 0;
  background: transparent;
  color: inherit;
  font-size: ${fontSizes.body}px;
`;

const Title = styled.span`
  ${oneLine}
`;

/** A row of the open tabs, each with its icon, its title and a button that closes it. */
export const PlainTabStrip = observer(function PlainTabStrip({ store }: { store: TabsStore }) {
  return (
    <Bar>
      <Strip role="tablist" aria-label={t`Open tabs`}>
        {store.visualTabOrder.map((tab) => (
          <Tab key={tab.id} store={store} tab={tab} isActive={tab.id === store.activeTabId} />
        ))}
      </Strip>
    </Bar>
  );
});

/**
 * An observer of its own, which also skips renders with equal props: when another tab is
 * activated, only the two pills whose "isActive" changed need to be drawn.
 */
const Tab = observer(function Tab(props: { store: TabsStore; tab: OpenTab; isActive: boolean }) {
  const { store, tab, isActive } = props;
  // React calls a ref when it changes, here as the tab becomes active. The function is the same at
  // each render, so later renders don't scroll again.
  return (
    <Pill ref={isActive ? bringIntoView : undefined}>
      <Choice
        type="button"
        role="tab"
        aria-selected={isActive}
        onClick={() => store.setActiveTab(tab.id)}
      >
        <TabIconView icon={tab.tabIcon} />
        <Title>{tab.displayTitle}</Title>
      </Choice>
      <ChromeIconButton $size={24} aria-label={t`Close tab`} onClick={() => store.closeTab(tab.id)}>
        <XIcon />
      </ChromeIconButton>
    </Pill>
  );
});

/** In the next frame, where the page is laid out anyway. */
function bringIntoView(pill: HTMLElement | null) {
  // "nearest" leaves a pill that is fully in view where it is.
  const frame = requestAnimationFrame(() =>
    pill?.scrollIntoView({ inline: "nearest", block: "nearest" }),
  );
  // React runs this when the ref is taken off, so a pill that is closed or left before the frame
  // comes isn't scrolled to.
  return () => cancelAnimationFrame(frame);
}
