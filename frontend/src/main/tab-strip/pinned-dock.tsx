/*
 * Draws the pins as a scrolling row that slides open with the first pin and shut after the last.
 * The pins come from the strip's store, and one `AreaScroll` for each mounted dock brings the
 * active chip into view. Once no pin is left the row turns inert, which the styles take as width
 * 0, while the hook still hands out the last pins so that their chips fill the row as it closes.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import styled from "styled-components";
import { slideMs } from "../../components/tokens/motion.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { PinnedChip } from "./chips/pinned-chip.tsx";
import { AreaScroll } from "./slots/area-scroll.ts";
import { ScrollingRow } from "./slots/scrolling-row.ts";
import { useStrip } from "./strip-context.ts";
import { slotGap, stripTransition } from "./strip-metrics.ts";

const Dock = styled(ScrollingRow)`
  flex: none;
  gap: ${spacing.sm}px;
  width: max-content;
  /* Many pins scroll, and leave room for the tabs. */
  max-width: 60%;
  margin-left: ${slotGap}px;
  interpolate-size: allow-keywords;
  -webkit-app-region: no-drag;
  ${stripTransition("width", "margin-left")}

  /* The row's cover takes no gap. */
  &::before {
    margin-left: -${spacing.sm}px;
  }

  &[inert] {
    width: 0;
    margin-left: 0;
  }
`;

/** The pins at the start of the strip. */
export const PinnedDock = observer(function PinnedDock() {
  const { store } = useStrip();
  const [scroll] = useState(() => new AreaScroll());
  const pins = store.visiblePinnedItems;
  const shownPins = useKeptWhileClosing(pins);
  const { activeTab } = store;
  const activePin = pins.find((pin) => store.findOpenTabForPin(pin) === activeTab);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what moves the active pin
  useEffect(() => scroll.revealActive(), [scroll, activePin?.id, pins.length]);

  return (
    <Dock
      ref={scroll.attach}
      data-sort-list="pins"
      data-titlebar-doubleclick-ignore="true"
      inert={pins.length === 0}
      aria-hidden={pins.length === 0}
      onPointerDown={scroll.stopRevealing}
    >
      {shownPins.map((pin) => (
        <PinnedChip key={pin.id} pin={pin} isActive={pin === activePin} />
      ))}
    </Dock>
  );
});

/** The items, and for as long as the dock takes to close the last that there were. */
function useKeptWhileClosing<Item>(items: readonly Item[]): readonly Item[] {
  const [kept, setKept] = useState(items);
  const isEmpty = items.length === 0;
  // Setting state while rendering makes React render again at once, and the comparison then ends
  // it. So `items` must keep its identity while nothing changes: a new array in each render would
  // loop.
  if (!isEmpty && kept !== items) setKept(items);
  useEffect(() => {
    // A pin that comes before `slideMs` is over clears the timer through the cleanup.
    if (!isEmpty) return;
    const timer = setTimeout(() => setKept([]), slideMs);
    return () => clearTimeout(timer);
  }, [isEmpty]);
  return isEmpty ? kept : items;
}
