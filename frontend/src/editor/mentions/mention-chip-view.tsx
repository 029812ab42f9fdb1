import type { ObservableSet } from "mobx";
import { observer } from "mobx-react-lite";
import { useMemo } from "react";
import { createPortal } from "react-dom";
import { linkChipViewFor } from "#shared/runtime/conversation/links/link-chip-view.ts";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import type { ChipSlot } from "../extensions/mention-node.ts";

/** Draws each chip of an editor into its place. */
export const MentionChips = observer(function MentionChips({
  chips,
}: {
  chips: ObservableSet<ChipSlot>;
}) {
  return [...chips].map((slot) =>
    createPortal(<MentionChipView slot={slot} />, slot.dom, slot.key),
  );
});

const MentionChipView = observer(function MentionChipView({ slot }: { slot: ChipSlot }) {
  const view = useMemo(() => linkChipViewFor(slot.mention), [slot]);
  return (
    <span className="chat-mention-wrapper">
      <ResourceChip view={view} interactive={false} selected={slot.isSelected} />
    </span>
  );
});
