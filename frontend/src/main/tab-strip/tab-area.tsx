import { observer } from "mobx-react-lite";
import {
  type CSSProperties,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
} from "react";
import styled from "styled-components";
import { slideEasing, slideMs } from "../../components/tokens/motion.ts";
import { runtime } from "../../runtime.ts";
import { AddButton, AddSlot, addButtonRoom, offeredAdditions } from "./add-button.tsx";
import { TabSlot } from "./chips/tab-chip.tsx";
import { AreaScroll } from "./slots/area-scroll.ts";
import { markLines } from "./slots/mark-lines.ts";
import { ScrollingRow } from "./slots/scrolling-row.ts";
import { StripSlots } from "./slots/strip-slots.ts";
import { useTabCloseMode } from "./slots/use-tab-close-mode.ts";
import { useStrip } from "./strip-context.ts";
import { dropGapWidth, slotGap } from "./strip-metrics.ts";

/** So many slots have their least width on any screen; a share that stays the same restyles none. */
const crowdedSlotCount = 80;

const Area = styled(ScrollingRow)`
  flex: 1;
  min-width: 0;
  padding-left: ${slotGap}px;

  &[data-making-room] > :is([data-sort-id], ${AddSlot}) {
    @media (prefers-reduced-motion: no-preference) {
      transition: transform ${slideMs}ms ${slideEasing};
    }
  }

  & > [data-gap],
  & > [data-gap] ~ :is([data-sort-id], ${AddSlot}) {
    transform: translateX(${dropGapWidth}px);
  }

  &:not([data-sorting]) > [data-line]::before {
    content: "";
    position: absolute;
    top: calc(50% - 6px);
    left: -4px;
    width: 1px;
    height: 12px;
    background: var(--border-strong);
  }
`;

/** The tabs that no pin stands for, and the "+" button after them. */
export const TabArea = observer(function TabArea() {
  const { store } = useStrip();
  const [list] = useState(() => new StripSlots(store));
  const [scroll] = useState(() => new AreaScroll());
  const { heldSlotCount, enter, leave } = useTabCloseMode();
  const { activeTabId, tabCount, visualShortcutNumbers } = store;
  const { singleTab } = runtime;
  const { sidebarColumnVisible } = runtime.frame;
  useLayoutEffect(() => list.start(), [list]);

  // Whatever is drawn anew may have to do with them.
  useLayoutEffect(() => {
    if (scroll.area) markLines(scroll.area);
  });

  // Whoever closes one tab after the other stays where these are.
  const reveal = useEffectEvent(() => {
    if (heldSlotCount === undefined) scroll.revealActive();
    else scroll.stopRevealing();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: what moves the active chip
  useEffect(() => void reveal(), [activeTabId, tabCount]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: without an animation only they tell of a new width
  useEffect(() => scroll.follow(), [scroll, list.slots]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what changes the width of the area
  useEffect(() => scroll.keepActiveInView(), [scroll, sidebarColumnVisible]);

  const close = useCallback(
    (tabId: string) => {
      enter(list.count);
      store.closeTab(tabId);
    },
    [enter, list, store],
  );

  const selectedIds = new Set(store.selectedTabIds);
  const additions = singleTab ? [] : offeredAdditions();
  const sharers = Math.min(Math.max(1, list.count, heldSlotCount ?? 0), crowdedSlotCount);
  const share = `calc((100% - ${additions.length > 0 ? addButtonRoom : 0}px) / ${sharers})`;
  return (
    <Area
      ref={scroll.attach}
      data-sort-list="tabs"
      style={{ "--slot-share": share } as CSSProperties}
      onPointerDown={scroll.stopRevealing}
      onPointerOver={({ currentTarget }) => markLines(currentTarget)}
      onPointerLeave={({ currentTarget }) => {
        markLines(currentTarget);
        leave();
      }}
    >
      {list.slots.map(({ id, tab, state }) => (
        <TabSlot
          key={id}
          tab={tab}
          state={state}
          isActive={id === activeTabId}
          isSelected={selectedIds.has(id)}
          isSingle={singleTab}
          shortcutNumber={singleTab ? undefined : visualShortcutNumbers.get(id)}
          onClose={close}
        />
      ))}
      {additions.length > 0 && <AddButton additions={additions} />}
    </Area>
  );
});
