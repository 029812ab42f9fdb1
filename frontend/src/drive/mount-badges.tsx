/*
 * Holds the two badges that a row shows when something is wrong with its item: one for a failed
 * sync, one for a folder whose computer is gone. Each is a mark that opens a popover, and the
 * action chosen there comes back to be carried out on `runtime.drive.tree`. Whether the popover is
 * open is local state, so a badge that is unmounted forgets it.
 */
import { t } from "@lingui/core/macro";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { type ReactNode, useEffect, useState } from "react";
import styled from "styled-components";
import type { DriveItem } from "#shared/runtime/files/drive/drive-items.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayPopoverTrigger } from "../components/popover/overlay-popover-trigger.tsx";
import { OverlayTooltip } from "../components/tooltip/overlay-tooltip.tsx";
import { TreeRowTrailing, TreeStatusPill } from "../components/tree/tree-row.tsx";
import { runtime } from "../runtime.ts";

const copiedMs = 1500;

/**
 * Out of the tab order, as the tree has a single tab stop.
 */
const Mark = styled.button.attrs({ type: "button", tabIndex: -1 })`
  display: flex;
  padding: 0;
  border: 0;
  background: none;
  color: inherit;
`;

const place = { side: "right", sideOffset: 8, alignOffset: -4 } as const;

/** Explains why the files of a repository could not be fetched. */
export function SyncErrorBadge({ item }: { item: DriveItem }) {
  const [isOpen, setOpen] = useState(false);
  const [isCopied, setCopied] = useState(false);
  const message = item.syncError || t`Sync failed`;

  // Takes the copied mark back after a while. The cleanup stops the timer if the badge goes first.
  // Copying again in the meantime leaves the state at true, so the time still counts from the
  // first copy.
  useEffect(() => {
    const timer = isCopied && setTimeout(() => setCopied(false), copiedMs);
    return () => clearTimeout(timer || undefined);
  }, [isCopied]);

  const act = (type: string) => {
    if (type === "copy") {
      // The popover stays open to show that the text was copied; the result of the copying decides
      // whether it says so.
      return void runtime.copyToClipboard(message).then(setCopied);
    }
    // Whatever is not a copy is taken as a retry, so a further action in this panel would need a
    // case of its own.
    setOpen(false);
    void runtime.drive.tree?.mounts.retryClone(item);
  };
  return (
    <Badge>
      <OverlayPopoverTrigger
        {...place}
        // Where the page may not write to the clipboard, copying takes the focus for a moment.
        dismissOnFocusOutside={false}
        open={isOpen}
        onOpenChange={setOpen}
        contentKey={PanelContentKey.DriveSyncError}
        contentProps={{ message, copied: isCopied, canRetry: true }}
        onAction={({ type }) => act(type)}
      >
        <Mark>
          <TreeStatusPill $tone="bad">{t`Error`}</TreeStatusPill>
        </Mark>
      </OverlayPopoverTrigger>
    </Badge>
  );
}

/** Offers to remove a folder that no computer has any more. */
export function RemovedComputerBadge({ item }: { item: DriveItem }) {
  const [isOpen, setOpen] = useState(false);
  const reason = t`Computer was removed from Tovane`;
  // The panel's action is not looked at: any that it sends removes the item.
  const remove = () => {
    setOpen(false);
    void runtime.drive.tree?.itemChanges.delete([item.id]);
  };
  // The tooltip is off while the popover is open, else both would show beside the same mark.
  return (
    <Badge>
      <OverlayTooltip text={reason} disabled={isOpen}>
        <OverlayPopoverTrigger
          {...place}
          open={isOpen}
          onOpenChange={setOpen}
          focusOnOpen="by-key"
          contentKey={PanelContentKey.RemovedDriveItem}
          onAction={remove}
        >
          <Mark aria-label={reason}>
            <WarningIcon size={14} weight="fill" color="var(--orange)" />
          </Mark>
        </OverlayPopoverTrigger>
      </OverlayTooltip>
    </Badge>
  );
}

/** A press on it is none on the row. */
function Badge({ children }: { children: ReactNode }) {
  return <TreeRowTrailing onClick={(event) => event.stopPropagation()}>{children}</TreeRowTrailing>;
}
