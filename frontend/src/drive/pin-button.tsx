/*
 * Draws the button in a row that pins what the row stands for to the sidebar, or unpins it. The
 * target is worked out from the row at each draw, and a row without one gets no button. Label and
 * icon weight follow the pinned state in the runtime, so a click only has to toggle that state.
 */
import { t } from "@lingui/core/macro";
import { PushPinIcon } from "@phosphor-icons/react/PushPin";
import { observer } from "mobx-react-lite";
import type { MouseEvent } from "react";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { pinTargetOf } from "#shared/runtime/files/drive/tree/pin-target.ts";
import { RowActionButton } from "../components/row-actions/row-action-button.tsx";
import { OverlayTooltip } from "../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../runtime.ts";

/** Puts what the row stands for above every tab of the sidebar, or back. */
export const PinButton = observer(function PinButton({ row }: { row: DriveFlatRow }) {
  const target = pinTargetOf(runtime, row);
  if (!target) return null;
  const { sidebarPins } = runtime.panes;
  const isPinned = sidebarPins.isConfigPinned(target.config);
  const label = isPinned ? t`Unpin` : t`Pin`;
  const toggle = (event: MouseEvent) => {
    // Keeps the click from bubbling up to the row around the button, which would otherwise get it
    // as a click of its own.
    event.stopPropagation();
    sidebarPins.togglePinConfig(target.config, target.title);
  };
  return (
    <OverlayTooltip text={label}>
      <RowActionButton aria-label={label} onClick={toggle}>
        <PushPinIcon size={13} weight={isPinned ? "fill" : "regular"} />
      </RowActionButton>
    </OverlayTooltip>
  );
});
