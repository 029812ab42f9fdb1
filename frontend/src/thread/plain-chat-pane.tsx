/*
 * Draws a chat pane as a strip of tabs with the active thread below it. The list, the active tab
 * and a load error come from the tabs store of the runtime's chat pane; clicks on a tab go back to
 * that store, and the observers redraw from it. Each tab reads its own title and status in an
 * observer of its own, so that a change to one of them does not redraw the whole strip.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ThreadTab } from "#shared/runtime/thread/tab/thread-tab.ts";
import { toError } from "#shared/to-error.ts";
import { ChromeIconButton } from "../components/button/chrome-icon-button.tsx";
import { StatusDot } from "../components/icon/status-dot.tsx";
import { smoothCorners } from "../components/tokens/corners.ts";
import { oneLine } from "../components/tokens/one-line.ts";
import { fontSizes, spacing, titleStripHeight } from "../components/tokens/sizes.ts";
import { runtime } from "../runtime.ts";
import { ThreadPane } from "./thread-pane.tsx";

const Column = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-width: 0;
`;

const Strip = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.xs}px;
  height: ${titleStripHeight}px;
  padding: 0 ${spacing.md}px;
  overflow: auto hidden;
  border-bottom: 1px solid var(--border);
  scrollbar-width: none;
`;

/**
 * Pills shrink from 200px down to 80px; when even that is too wide, the strip scrolls sideways.
 * The highlight of the active tab hangs on the button's aria-selected, so that attribute matters
 * to the look as well as to screen readers.
 */
const Pill = styled.div`
  display: flex;
  flex: 0 1 auto;
  align-items: center;
  min-width: 80px;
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
 * With a minimum width of 0 the button can get narrower than its text, which leaves the close
 * button its room in a narrow pill.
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

/** A tab for each opened thread, and below them the active one. */
export const PlainChatPane = observer(function PlainChatPane() {
  // The thread pane below is keyed by the tab's id, so a switch between tabs mounts a new pane
  // instead of reusing the state of the last one. An active tab without content leaves that space
  // empty.
  const { threadTabs: tabs, activeThreadTab: activeTab, loadError } = runtime.panes.chat.tabs;
  // Thrown while rendering, so that the nearest error boundary takes over instead of an empty
  // strip being drawn.
  if (loadError) throw toError(loadError);
  return (
    <Column>
      <Strip role="tablist" aria-label={t`Open threads`}>
        {tabs.map((tab) => (
          <Tab key={tab.id} tab={tab} />
        ))}
      </Strip>
      {activeTab?.content && <ThreadPane key={activeTab.id} thread={activeTab.content} />}
    </Column>
  );
});

const Tab = observer(function Tab({ tab }: { tab: ThreadTab }) {
  // Of two open tabs either can be closed, and so can a single tab of another thread. Only the
  // main thread, when it is the sole tab, has no close button.
  const { tabs } = runtime.panes.chat;
  // With nothing else open, the main thread would come straight back.
  const canClose = tabs.tabs.length > 1 || tab.threadId !== runtime.thread.main.id;
  return (
    <Pill>
      <Choice
        type="button"
        role="tab"
        aria-selected={tab.id === tabs.activeTabId}
        onClick={() => tabs.setActiveTab(tab.id)}
      >
        <StatusDot isStreaming={tab.isStreaming} isUnread={tab.isUnread} />
        <Title>{tab.displayTitle}</Title>
      </Choice>
      {canClose && (
        <ChromeIconButton
          $size={24}
          aria-label={t`Close tab`}
          onClick={() => tabs.closeTab(tab.id, { force: true })}
        >
          <XIcon />
        </ChromeIconButton>
      )}
    </Pill>
  );
});
