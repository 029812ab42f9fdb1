/*
 * Draws what follows the pointer during a drag: a pin as its usual chip, shown active, or one chip
 * for each tab at the width it is handed. The cross on a tab's copy has no handler and is there
 * for the look.
 */
import { XIcon } from "@phosphor-icons/react/X";
import { DraggedCopies } from "../../../components/row-drag/dragged-copies.tsx";
import { Chip, ChipButton, ChipFace, TabLabel } from "../chips/chip-parts.tsx";
import { PinnedChip } from "../chips/pinned-chip.tsx";
import { useStrip } from "../strip-context.ts";

/** The copies of the chips that are being dragged. */
export function FloatingChips() {
  const { drag } = useStrip();
  // `TearOff` matches the copies to the tabs by position, so there must be one chip per tab, in
  // the same order.
  return (
    <DraggedCopies
      drag={drag}
      draw={(items, width) =>
        "pin" in items ? (
          <PinnedChip pin={items.pin} isActive />
        ) : (
          items.tabs.map((tab) => (
            <Chip key={tab.id} style={{ width }}>
              <ChipFace>
                <TabLabel tab={tab} />
              </ChipFace>
              <ChipButton style={{ opacity: 0.5 }}>
                <XIcon size={11} weight="bold" />
              </ChipButton>
            </Chip>
          ))
        )
      }
    />
  );
}
