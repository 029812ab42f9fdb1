/*
 * Draws one pin of the strip: icon, title and a button that unpins it. The outer box takes the
 * pointer, while the face inside takes the focus and the keys, which `pressChip` turns into
 * clicks. Enter or Space clicks the face, and that click bubbles up to the box and activates the
 * pin; Delete clicks the button instead.
 */
import { t } from "@lingui/core/macro";
import { PushPinIcon } from "@phosphor-icons/react/PushPin";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { PinnedItem } from "#shared/runtime/workspace/tabs/pins/pinned-item.ts";
import { TabIconView } from "../../../components/icon/tab-icon-view.tsx";
import { tint } from "../../../components/tokens/colors.ts";
import { useStrip } from "../strip-context.ts";
import { Chip, ChipButton, ChipFace, ChipIconSlot, ChipTitle } from "./chip-parts.tsx";
import { pressChip } from "./press-chip.ts";

/**
 * `:where` adds no specificity, so the resting fill counts as a plain one-class rule, and a chip
 * rule that also tests an attribute still wins over it.
 */
const Pin = styled(Chip)`
  flex: none;
  min-width: 72px;
  max-width: 126px;

  &:where(:not(:hover)) {
    background: ${tint("--text-primary", 0.035)};
  }

  &:not(:hover) > ${ChipButton} {
    opacity: 0.45;
  }
`;

const Title = styled(ChipTitle)`
  max-width: 96px;
  /* A title that fits ends before the fade. */
  padding-right: 8px;
`;

export const PinnedChip = observer(function PinnedChip(props: {
  pin: PinnedItem;
  isActive: boolean;
}) {
  const { pin, isActive } = props;
  const strip = useStrip();
  const { store } = strip;
  return (
    <Pin
      data-sort-id={pin.id}
      data-active={isActive}
      onPointerEnter={(event) => strip.enterPin(pin, event)}
      onPointerLeave={() => strip.hoverCard.hide()}
      onPointerDown={(event) => strip.pressPin(pin, event)}
      onContextMenu={(event) => strip.openPinMenu(pin, event)}
      onClick={() => store.activatePin(pin.id)}
    >
      <ChipFace
        role="tab"
        aria-selected={isActive}
        aria-description={t`Pinned`}
        aria-keyshortcuts="Delete"
        tabIndex={0}
        onKeyDown={pressChip}
      >
        <ChipIconSlot>
          <TabIconView icon={store.getIconForPin(pin)} size={16} />
        </ChipIconSlot>
        <Title>{strip.titleOfPin(pin)}</Title>
      </ChipFace>
      <ChipButton
        onClick={(event) => {
          // Else the click would bubble to the box and activate the very pin that is being
          // removed.
          event.stopPropagation();
          strip.hoverCard.close();
          store.unpinItem(pin.id);
        }}
      >
        <PushPinIcon size={11} weight="fill" />
      </ChipButton>
    </Pin>
  );
});
