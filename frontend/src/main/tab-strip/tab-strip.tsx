/*
 * Lays out the whole tab strip of one pane and gives its parts a common controller through
 * context. The controller is made here for one tabs store, started once the bar is mounted, and
 * reached by the pins, the tab area and the drag layers without props. The bar also serves as the
 * window's title bar, for dragging and for double clicks.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type CSSProperties, useEffect, useMemo } from "react";
import styled from "styled-components";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import { useOverlayClient } from "../../components/overlay/inside-panel.ts";
import { actAsTitleBar } from "../../components/window-controls/title-bar.ts";
import { runtime } from "../../runtime.ts";
import { paneControlsRoom } from "../panes/pane-controls.tsx";
import { addButtonId, offeredAdditions } from "./add-button.tsx";
import { DropGhost } from "./drag/drop-ghost.tsx";
import { FloatingChips } from "./drag/floating-chips.tsx";
import { PinnedDock } from "./pinned-dock.tsx";
import { StripContext } from "./strip-context.ts";
import { StripController } from "./strip-controller.ts";
import { StripStart } from "./strip-start.tsx";
import { TabArea } from "./tab-area.tsx";

/**
 * The lifted chip is made transparent, not removed, so that its slot keeps its width while the
 * chip is being dragged.
 */
const Bar = styled.div`
  display: flex;
  align-items: center;
  height: 100%;
  -webkit-app-region: drag;

  [data-sorting] > [data-sort-id] {
    @media (prefers-reduced-motion: no-preference) {
      transition: transform 200ms ease;
    }
  }

  [data-lifted] {
    opacity: 0;
  }
`;

const Chips = styled.div`
  display: flex;
  flex: 1;
  min-width: 0;
  height: 100%;
`;

/** The bar across the top of a pane: its pins, then its other tabs. */
export const TabStrip = observer(function TabStrip(props: {
  tabs: TabsStore;
  style?: CSSProperties;
}) {
  const { tabs, style } = props;
  const { panes, session } = runtime;
  const client = useOverlayClient();
  // Another store or overlay client gets a controller of its own. The effect below depends on the
  // controller, so the old one's clean-up runs before the new one starts.
  const strip = useMemo(() => new StripController(tabs, client), [tabs, client]);
  useEffect(() => strip.start(), [strip]);
  const paneId = panes.getPaneIdForStore(tabs);
  // The right end stays free for the pane's controls, or for the window's own when no user is
  // logged in. A marginRight in the given style wins, being spread later.
  const marginRight = session.isLoggedInAsUser
    ? paneControlsRoom()
    : "var(--window-controls-right)";

  // The condition for aria-owns has to match the one by which TabArea draws its "+" button, or the
  // id would point to nothing.
  return (
    <StripContext value={strip}>
      <Bar
        ref={strip.attach}
        data-region="tabs"
        aria-owns={runtime.singleTab || offeredAdditions().length === 0 ? undefined : addButtonId}
        data-pane-focused={panes.activePaneId === paneId}
        style={{ marginRight, ...style }}
        onDoubleClick={actAsTitleBar}
        onPointerLeave={() => strip.hoverCard.hide()}
      >
        <StripStart paneId={paneId} />
        <Chips role="tablist" data-arrow-list aria-label={t`Open tabs`}>
          <PinnedDock />
          <TabArea />
        </Chips>
      </Bar>
      <FloatingChips />
      <DropGhost />
    </StripContext>
  );
});
