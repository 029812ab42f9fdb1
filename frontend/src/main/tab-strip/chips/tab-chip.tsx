/*
 * Draws one tab of the strip as a slot with a chip inside. The slot holds the width in the row and
 * animates it as the tab enters or exits; the chip has the look and takes the pointer. Plain data
 * attributes carry the state from the props to the styles of both. Clicks go through `routeClick`
 * to select or activate, while the button and the middle button close through `onClose`.
 */
import { XIcon } from "@phosphor-icons/react/X";
import { type MouseEvent, memo } from "react";
import styled from "styled-components";
import { isMacPlatform } from "#shared/runtime/ground/shortcuts/mac-platform.ts";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import type { StripSlotState } from "../slots/strip-slots.ts";
import { useStrip } from "../strip-context.ts";
import { chipHeight, slotGap, slotWidth, stripTransition } from "../strip-metrics.ts";
import { Chip, ChipButton, ChipFace, TabLabel } from "./chip-parts.tsx";
import { pressChip } from "./press-chip.ts";

const middleButton = 1;

const CloseButton = styled(ChipButton)`
  /* It leaves its room to the title until it shows. */
  position: absolute;
  right: 0;
  opacity: 0;
`;

/**
 * It stays in the tree unseen and shows once an ancestor has `data-shows-numbers`, so no chip has
 * to be drawn again for that. It lies over the close button, and without `pointer-events: none` it
 * would take that button's clicks. `visibility` is in the transition so that the number can fade
 * out before it is hidden.
 */
const ShortcutNumber = styled.span`
  position: absolute;
  right: 6px;
  width: 18px;
  background: var(--accent);
  color: var(--accent-fg);
  font-size: 11px;
  font-weight: 600;
  line-height: 18px;
  text-align: center;
  visibility: hidden;
  opacity: 0;
  scale: 0.7;
  pointer-events: none;
  transition: opacity 0.16s, scale 0.16s, visibility 0.16s;
  ${smoothCorners("9px")}

  [data-shows-numbers] & {
    visibility: visible;
    opacity: 1;
    scale: 1;
  }
`;

/**
 * The right padding grows from 10px to 26px just while something stands there: the close button on
 * a hovered or active chip, or the number while numbers show. A chip with neither keeps the room
 * for its title.
 */
const SlotChip = styled(Chip)`
  padding-right: 10px;

  &[data-closable="true"]:is(:hover, [data-active="true"]),
  [data-shows-numbers] &[data-numbered="true"] {
    padding-right: 26px;
  }

  &:is(:hover, [data-active="true"]) > ${CloseButton} {
    opacity: 1;
  }

  /* A finger would hit it unseen. */
  @media (hover: none) {
    &[data-active="false"] > ${CloseButton} {
      display: none;
    }
  }

  & > ${ChipFace} {
    transition: opacity 130ms 40ms;
  }
`;

/** Its width is a share of the tab area, which says among how many it is shared. */
export const Slot = styled.div`
  position: relative;
  flex: none;
  width: clamp(${slotWidth.min}px, var(--slot-share), ${slotWidth.max}px);
  height: ${chipHeight}px;
  padding-right: ${slotGap}px;
  contain: size layout style;
  ${stripTransition("width", "padding-right")}

  &[data-single="true"] {
    width: 100%;
  }

  &[data-state="entering"] {
    @starting-style {
      width: 0;
      padding-right: 0;
    }
  }

  &[data-state="exiting"] {
    width: 0;
    padding-right: 0;
  }

  &[data-state="entering"] > ${SlotChip},
  &[data-state="exiting"] > ${SlotChip} {
    padding: 0;
    background: transparent;
    box-shadow: none;

    & > * {
      opacity: 0;
      transition: opacity 110ms;
    }
  }

  &[data-state="stable"][data-active="true"] ${CloseButton} {
    transition: opacity 120ms 160ms;
  }
`;

interface TabSlotProps {
  tab: OpenTab;
  /**
   * An "exiting" slot is still drawn while it shrinks to nothing, but is inert and has neither
   * sort id nor tab role. Code that finds slots by `data-sort-id`, as `DropGap` does, thus passes
   * over it.
   */
  state: StripSlotState;
  isActive: boolean;
  isSelected: boolean;
  isSingle: boolean;
  /**
   * Undefined draws no number and reserves no room for one.
   */
  shortcutNumber: number | undefined;
  /**
   * Must stay the same function between renders, else `memo` sees a changed prop and draws each
   * chip again.
   */
  onClose(tabId: string): void;
}

/** It is told all that it shows, so that a change of the list draws only the chips that differ. */
export const TabSlot = memo(function TabSlot(props: TabSlotProps) {
  const { tab, state, isActive, isSelected, isSingle, shortcutNumber, onClose } = props;
  const strip = useStrip();
  const isExiting = state === "exiting";
  // It searches the list, and stays the same while the tab is open: so the area does not ask for all.
  const canClose = !isSingle && strip.store.canCloseTab(tab.id);
  // Shared by the close button and the middle click. The button lies inside the chip, so without
  // stopping the event its click would also reach `routeClick` and activate the tab that is
  // closing. A middle click reaches this even where no button is drawn, hence the check of
  // `canClose`.
  const close = (event: MouseEvent) => {
    event.stopPropagation();
    if (canClose) onClose(tab.id);
  };

  return (
    <Slot
      data-sort-id={isExiting ? undefined : tab.id}
      data-state={state}
      data-active={isActive}
      data-marked={isActive || isSelected}
      data-single={isSingle}
      data-titlebar-doubleclick-ignore="true"
      inert={isExiting}
    >
      <SlotChip
        data-active={isActive}
        data-selected={isSelected}
        data-single={isSingle}
        data-closable={canClose}
        data-numbered={shortcutNumber !== undefined}
        onPointerEnter={(event) => strip.enterTab(tab, event)}
        onPointerLeave={() => strip.hoverCard.hide()}
        onPointerDown={(event) => strip.pressTab(tab, event)}
        onContextMenu={(event) => strip.openTabMenu(tab, event)}
        onClick={(event) => routeClick(strip.store, tab.id, event)}
        // Else the system scrolls or pastes.
        onMouseDown={(event) => event.button === middleButton && event.preventDefault()}
        onAuxClick={(event) => event.button === middleButton && close(event)}
      >
        <ChipFace
          role={isExiting ? undefined : "tab"}
          aria-selected={isActive}
          aria-keyshortcuts={canClose ? "Delete" : undefined}
          tabIndex={0}
          onKeyDown={pressChip}
        >
          <TabLabel tab={tab} iconSize={isSingle ? 15 : 16} />
        </ChipFace>
        {canClose && (
          <CloseButton onClick={close}>
            <XIcon size={11} weight="bold" />
          </CloseButton>
        )}
        {shortcutNumber && <ShortcutNumber aria-hidden>{shortcutNumber}</ShortcutNumber>}
      </SlotChip>
    </Slot>
  );
});

/**
 * Picks the action by the modifiers held: Cmd on a Mac or Ctrl elsewhere toggles one tab, Shift
 * selects a range, and both together add a range to the selection.
 */
function routeClick(store: TabsStore, tabId: string, { metaKey, ctrlKey, shiftKey }: MouseEvent) {
  const hasMod = isMacPlatform() ? metaKey : ctrlKey;
  // Comes first, since either of the next two checks would also match when both keys are held.
  if (hasMod && shiftKey) return store.addRangeToSelection(tabId);
  if (hasMod) return store.toggleTabSelection(tabId);
  if (shiftKey) return store.selectRange(tabId);
  store.clearTabSelection();
  store.setActiveTab(tabId);
}
