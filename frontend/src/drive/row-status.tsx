/*
 * Draws the mark at the end of a row that tells how its files stand. A git-backed row may get an
 * offline mark first; after it comes at most one badge, chip or icon, the first that applies. The
 * offline mark observes the server by itself, so a change of connection redraws it without the
 * rest of the row.
 */
import { t } from "@lingui/core/macro";
import { CloudSlashIcon } from "@phosphor-icons/react/CloudSlash";
import { SpinnerGapIcon } from "@phosphor-icons/react/SpinnerGap";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { WifiSlashIcon } from "@phosphor-icons/react/WifiSlash";
import { observer } from "mobx-react-lite";
import styled, { keyframes } from "styled-components";
import type { DriveFlatRow, DriveTreeNode } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { OverlayTooltip } from "../components/tooltip/overlay-tooltip.tsx";
import { TreeRowSpinner, TreeRowTrailing } from "../components/tree/tree-row.tsx";
import { runtime } from "../runtime.ts";
import { RepoChip } from "./git/repo-chip.tsx";
import { RemovedComputerBadge, SyncErrorBadge } from "./mount-badges.tsx";

/**
 * With no end frame given, it runs up to the element's own opacity.
 */
const appear = keyframes`
  from { opacity: 0; }
`;

/** Most folders are there sooner, and a spinner would only flicker. */
const LateSpinner = styled(TreeRowSpinner)`
  animation: ${appear} 150ms 300ms backwards;
`;

/** Stands where the branch will. */
const Cloning = styled(TreeRowTrailing)`
  gap: 4px;
  padding-right: 6px;
  font-size: var(--sidebar-font-size-xs, 11px);
`;

interface RowStatusProps {
  row: DriveFlatRow;
  isUploading: boolean;
}

/** How the files behind a row stand, at its end. The row says the same in words. */
export function RowStatus(props: RowStatusProps) {
  if (!props.row.flags.isGitBacked) return <FilesStatus {...props} />;
  return (
    <>
      <OfflineMark />
      <FilesStatus {...props} />
    </>
  );
}

/** A repository can be read without a network, but neither pushed nor pulled. */
const OfflineMark = observer(function OfflineMark() {
  if (runtime.server.reachable) return null;
  return (
    <OverlayTooltip text={t`No connection`}>
      <TreeRowTrailing role="img" aria-label={t`No connection`}>
        <WifiSlashIcon size={14} />
      </TreeRowTrailing>
    </OverlayTooltip>
  );
});

function FilesStatus({ row: { flags, node }, isUploading }: RowStatusProps) {
  // The default steps in only for an undefined status. An upload therefore shows as loading while
  // the node has no status, but never hides "cloning" or "unavailable".
  const { fsStatus = isUploading ? "loading" : undefined, fsUnavailableReason, item } = node;
  const isRemoved = fsUnavailableReason === "unlinked" || fsUnavailableReason === "no-computer";
  // The order decides from here on: a git-backed row with a sync error shows that badge even while
  // its status is "cloning".
  if (flags.isGitBacked && item.syncError) return <SyncErrorBadge item={item} />;
  // Only a mount gets this badge. Another row with the reason "unlinked" goes on, and ends at the
  // warning icon if its status is "unavailable".
  if (flags.isMount && isRemoved) return <RemovedComputerBadge item={item} />;
  if (!fsStatus) return flags.isGitBacked ? <RepoChip item={item} /> : null;
  if (fsStatus === "cloning") return <CloningMark />;
  return <TreeRowTrailing aria-hidden>{iconOf(fsStatus, fsUnavailableReason)}</TreeRowTrailing>;
}

function CloningMark() {
  return (
    <Cloning>
      <TreeRowSpinner>
        <SpinnerGapIcon size={12} />
      </TreeRowSpinner>
      {t`Cloning`}
    </Cloning>
  );
}

/**
 * "cloning" and a missing status are dealt with before this is called. "loading" and "waking" both
 * get the late spinner.
 */
function iconOf(status: DriveTreeNode["fsStatus"], reason: DriveTreeNode["fsUnavailableReason"]) {
  if (status !== "unavailable") {
    return (
      <LateSpinner>
        <SpinnerGapIcon size={14} />
      </LateSpinner>
    );
  }
  // These two reasons get the plain cloud; the others, such as "not-synced" or none at all, get
  // the orange warning.
  if (reason === "offline" || reason === "unreachable") return <CloudSlashIcon size={14} />;
  return <WarningIcon size={14} weight="fill" color="var(--orange)" />;
}
