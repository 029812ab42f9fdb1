import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useLayoutEffect } from "react";
import styled from "styled-components";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { titleStripHeight } from "../../components/tokens/sizes.ts";
import { surfaceGrain } from "../../components/tokens/surfaces.ts";
import { runtime } from "../../runtime.ts";
import { EmptyWorkArea } from "./empty-work-area.tsx";
import { LayerStack, TabLayers } from "./tab-layers.tsx";
import { useKeyboardAfterClose } from "./use-keyboard-after-close.ts";

const TabStrip = onDemand(
  async () => (await import("../tab-strip/tab-strip.tsx")).TabStrip,
  () => true,
);

export const workAreaMinWidth = 380;

const PaneColumn = styled.section`
  display: flex;
  flex: 1;
  flex-direction: column;
  /* In a small window the chat column has half of the room, and no more. */
  min-width: min(${workAreaMinWidth}px, 50%);
  overflow: clip;

  &[data-beside-chat="true"] {
    border-left: 1px solid var(--border);
  }

  @media (max-width: 768px) {
    min-width: 0;
  }

  &[inert] {
    position: absolute;
    inset: 0;
    border: none;
    content-visibility: hidden;
  }
`;

/** It stands before the strip's code has come, so that nothing below it moves. */
const StripRoom = styled.div`
  flex: none;
  height: ${titleStripHeight}px;
  box-shadow: inset 0 -1px var(--border);

  @media (max-width: 768px) {
    box-sizing: content-box;
    height: 44px;
    padding-top: env(safe-area-inset-top);
  }
`;

const Main = styled(LayerStack)`
  ${surfaceGrain("tab-content", 9, 0.05)}
`;

/** The work area: the strip of tabs, and below it the active one. */
export const WorkPanes = observer(function WorkPanes({ isShown = true }: { isShown?: boolean }) {
  const { frame, panes, session } = runtime;
  const { tabs, maximized } = panes.work;
  const activate = () => panes.setActivePane("work");
  const hasItems = tabs.tabCount > 0 || tabs.visiblePinnedItems.length > 0;
  // The last tab may come back, and the strip has the pointer that drags it. Tabs that come see where they are to stand.
  const hasStrip = hasItems || panes.tearOffActive || panes.isDraggedOver;
  return (
    <PaneColumn
      aria-label={t`Work area`}
      aria-hidden={!isShown}
      inert={!isShown}
      data-beside-chat={session.isLoggedInAsUser && !maximized}
      onMouseDownCapture={activate}
      onFocusCapture={activate}
      onInputCapture={() => frame.uncoverPanes()}
    >
      {hasStrip && !frame.isFullScreen && (
        <StripRoom>
          <TabStrip tabs={tabs} />
        </StripRoom>
      )}
      <TabContentHost store={tabs} />
    </PaneColumn>
  );
});

const TabContentHost = observer(function TabContentHost({ store }: { store: TabsStore }) {
  const { isFullScreen, sidebarColumnVisible } = runtime.frame;
  useKeyboardAfterClose(store);
  // Native views measure their place again before the page is painted.
  // biome-ignore lint/correctness/useExhaustiveDependencies: what moves the work area
  useLayoutEffect(() => {
    window.dispatchEvent(new Event("tovane:webcontents-layout-sync"));
  }, [isFullScreen, sidebarColumnVisible]);

  return (
    <Main data-region="tab">
      {store.tabCount === 0 && <EmptyWorkArea />}
      <TabLayers store={store} shownTab={store.activeTab} />
    </Main>
  );
});
