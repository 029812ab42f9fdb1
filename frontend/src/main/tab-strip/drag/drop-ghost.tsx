/*
 * Draws the chip that floats under the pointer while tabs are dragged over the strip. `DropGap`
 * sets `ghost` when the drag comes in and clears it when it leaves; in between it moves the chip
 * through the `floating` ref by style alone, so nothing is drawn again.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { createPortal } from "react-dom";
import styled from "styled-components";
import { TabIconView } from "../../../components/icon/tab-icon-view.tsx";
import { Chip, ChipFace, ChipIconSlot, ChipTitle, TabLabel } from "../chips/chip-parts.tsx";
import { useStrip } from "../strip-context.ts";
import { dropGapWidth, slotGap } from "../strip-metrics.ts";

/**
 * With no height and centred items, the chip's middle lies on `top`: a bar from 0 to 40 gives
 * `ghost.y` 20, and the chip spreads evenly around that. `left: 0` makes the `translateX` of
 * `DropGap` a window coordinate.
 */
const Floating = styled.div`
  position: fixed;
  left: 0;
  z-index: 1000;
  height: 0;
  display: flex;
  align-items: center;
  opacity: 0.85;
  pointer-events: none;

  && > * {
    width: ${dropGapWidth - slotGap}px;
    background: var(--tab-fill-current);
    box-shadow: inset 0 0 0 1px var(--border), 0 3px 10px rgb(0 0 0 / 0.22);
    color: var(--text-primary);
  }
`;

/** A chip in the gap that the strip makes for tabs which are dragged over it. */
export const DropGhost = observer(function DropGhost() {
  const { dropGap, tearOff } = useStrip();
  const { ghost } = dropGap;
  if (!ghost) return null;
  // Set while tabs of this window are outside, so the full label can be drawn. For tabs from
  // elsewhere there is just the title and favicon.
  const ownTab = tearOff?.lead;
  return createPortal(
    <Floating ref={dropGap.floating} aria-hidden inert style={{ top: ghost.y }}>
      <Chip>
        <ChipFace>{ownTab ? <TabLabel tab={ownTab} /> : <ForeignLabel {...ghost} />}</ChipFace>
      </Chip>
    </Floating>,
    document.body,
  );
});

function ForeignLabel({ title, favicon }: { title: string; favicon: string | null }) {
  return (
    <>
      <ChipIconSlot>
        <TabIconView
          icon={
            favicon
              ? { kind: "favicon", url: favicon, faviconUrl: favicon }
              : { kind: "static", icon: "globe" }
          }
          size={14}
        />
      </ChipIconSlot>
      <ChipTitle>{title || t`New tab`}</ChipTitle>
    </>
  );
}
