/*
 * Shows one of two marks, chosen by the number of uploads that wait: a quiet cloud with a tooltip,
 * or a button with the count that opens a list. The count comes from the shared sync status, while
 * whether the list is open is local to the button. Opening asks the sync status for the pending
 * changes, and their arrival redraws the observer, which passes the grouped items to the panel.
 * Whether a mark is due at all is for the parent to decide.
 */
import { t } from "@lingui/core/macro";
import { CloudSlashIcon } from "@phosphor-icons/react/CloudSlash";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled, { keyframes } from "styled-components";
import { leaveFocus } from "#shared/runtime/ground/page/focus.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayPopoverTrigger } from "../../components/popover/overlay-popover-trigger.tsx";
import { tint } from "../../components/tokens/colors.ts";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { pendingKinds } from "./pending-kinds.ts";

/** Fewer go within seconds once the line is back, and are not worth a word. */
const manyUploads = 50;

/**
 * Only the start is given, so the fade ends at the element's own opacity. Used with a 3s delay and
 * a backwards fill, it also keeps the element invisible during the wait; a badge removed after 2s
 * was never seen.
 */
const appear = keyframes`
  from { opacity: 0; }
`;

/** The first connection of a start takes a moment, and is no outage. */
const Quiet = styled.span`
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 22px;
  height: 22px;
  color: var(--text-muted);
  animation: ${appear} 150ms 3s backwards;
`;

/**
 * Digits of equal width keep the button from twitching as the number counts down, say from 71 to
 * 68.
 */
const Count = styled.button.attrs({ type: "button" })`
  display: inline-flex;
  flex: none;
  align-items: center;
  gap: 4px;
  height: 20px;
  padding: 0 7px;
  border: 0;
  border-radius: 10px;
  outline: none;
  background: ${tint("--warning", 0.15)};
  color: var(--warning);
  font-size: 11px;
  font-weight: 500;
  font-variant-numeric: tabular-nums;

  &:is(:hover, :focus-visible, [aria-expanded="true"]) {
    background: ${tint("--warning", 0.25)};
  }
`;

/** Says that nothing reaches the service, and how much waits for that once it is a lot. */
export const SyncBadge = observer(function SyncBadge() {
  // At 49 the cloud shows, at 50 the count. The two are different components, so dropping below
  // the threshold unmounts the button and its open state with it.
  const { pendingUploadCount } = runtime.syncStatus;
  if (pendingUploadCount >= manyUploads) return <PendingCount count={pendingUploadCount} />;
  const text = t`Backup sync offline - everything works fine without it`;
  return (
    <OverlayTooltip text={text} side="bottom">
      <Quiet role="img" aria-label={text}>
        <CloudSlashIcon size={14} />
      </Quiet>
    </OverlayTooltip>
  );
});

const PendingCount = observer(function PendingCount({ count }: { count: number }) {
  const { syncStatus } = runtime;
  const [isOpen, setOpen] = useState(false);
  // The changes are fetched on each opening and not before, so a closed badge costs no read.
  const changeOpen = (next: boolean) => {
    setOpen(next);
    if (next) void syncStatus.fetchPendingChanges();
    else leaveFocus();
  };
  // Rows from an earlier fetch may show first. Since pendingChanges is read during render, the
  // open panel gets new items once the fetch has replaced them.
  return (
    <OverlayPopoverTrigger
      open={isOpen}
      onOpenChange={changeOpen}
      contentKey={PanelContentKey.SyncPending}
      contentProps={{ items: pendingKinds(syncStatus.pendingChanges) }}
      sideOffset={6}
    >
      <Count aria-label={t`${count} changes wait to be synced`}>
        <CloudSlashIcon size={12} />
        {count}
      </Count>
    </OverlayPopoverTrigger>
  );
});
