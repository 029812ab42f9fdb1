import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import { createPortal } from "react-dom";
import styled from "styled-components";
import { activeChipGround, Chip, ChipButton, ChipFace, TabLabel } from "../chips/chip-parts.tsx";
import { PinnedChip } from "../chips/pinned-chip.tsx";
import { useStrip } from "../strip-context.ts";
import { slotGap } from "../strip-metrics.ts";

/** It takes the pointer: nothing lights up below a drag, and its end is no click on a chip. */
const Cover = styled.div`
  position: fixed;
  inset: 0;
  z-index: 1000;
  overflow: clip;
  cursor: grabbing;
  -webkit-app-region: no-drag;

  &:has(> [data-landing]) {
    pointer-events: none;
  }
`;

const Copies = styled.div`
  position: absolute;
  left: 0;
  display: flex;
  gap: ${slotGap}px;
  will-change: transform;

  && > * {
    flex: none;
    background: ${activeChipGround};
    box-shadow: inset 0 0 0 1px var(--border), 0 3px 10px rgb(0 0 0 / 0.22);
    color: var(--text-primary);
  }
`;

/** The copies of the chips that are being dragged. */
export const FloatingChips = observer(function FloatingChips() {
  const { drag } = useStrip();
  if (!drag.lifted) return null;
  const { items, top, width } = drag.lifted;
  return createPortal(
    <Cover aria-hidden>
      <Copies ref={drag.floating} inert style={{ top }}>
        {"pin" in items ? (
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
        )}
      </Copies>
    </Cover>,
    document.body,
  );
});
