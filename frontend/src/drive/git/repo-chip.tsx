/*
 * Draws the small button on a repository's row that tells its state and opens the commit dialog.
 * What it shows follows one ranking: conflicts come before changed files, and these before the
 * name of the branch. The icon, the number and the label are each worked out from the same item,
 * so a change to the ranking has to be made in `RepoChip` and in `repositorySummary` alike.
 */
import { t } from "@lingui/core/macro";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { GitDiffIcon } from "@phosphor-icons/react/GitDiff";
import { GitMergeIcon } from "@phosphor-icons/react/GitMerge";
import { SpinnerGapIcon } from "@phosphor-icons/react/SpinnerGap";
import { observer } from "mobx-react-lite";
import type { MouseEvent } from "react";
import styled from "styled-components";
import type { DriveItem } from "#shared/runtime/files/drive/drive-items.ts";
import { openCommitDialog } from "#shared/runtime/files/drive/menu/repository-entries.ts";
import { conflictsText, distanceText } from "#shared/runtime/files/git/repository-texts.ts";
import { recordedFiles } from "#shared/types/changed-files.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { TreeRowSpinner } from "../../components/tree/tree-row.tsx";
import { runtime } from "../../runtime.ts";
import { commitSummary } from "./commit-summary.ts";

/**
 * The width is capped, so a long branch name has to give way: icons and distances do not shrink,
 * and the label is cut.
 */
const Chip = styled.button`
  display: flex;
  flex: none;
  align-items: center;
  gap: 4px;
  max-width: 96px;
  height: 18px;
  padding: 0 6px;
  border: 0;
  border-radius: 9px;
  outline: none;
  background: none;
  color: var(--text-muted);
  font-size: var(--sidebar-font-size-xs, 11px);

  &:hover:enabled {
    background: var(--fill-hover);
    color: var(--text-primary);
  }

  &[data-changed] {
    background: var(--fill-subtle);
    color: var(--text-primary);
  }

  &[data-merging] svg {
    color: var(--warning);
  }

  svg {
    flex: none;
  }
`;

const Label = styled.span`
  ${oneLine}
`;

const Distance = styled.span`
  flex: none;
  color: var(--text-muted);
`;

/** How many files of a repository have conflicts or have changed, else its branch. It opens the commit dialog. */
export const RepoChip = observer(function RepoChip({ item }: { item: DriveItem }) {
  const { gitOperation, uncommittedCount = 0, commitsAhead = 0, commitsBehind = 0 } = item;
  // Counts files that have conflict markers, not the markers in them.
  const conflicts = recordedFiles(item.uncommittedFiles).filter((file) => file.conflictMarkerCount);
  // Conflicts take the place of the other count: 2 conflicts among 7 changed files show as 2, and
  // without conflicts the chip shows 7.
  const count = conflicts.length || uncommittedCount;
  // Any operation under way counts, a rebase too, even when no file has conflicts.
  const isMerging = conflicts.length > 0 || Boolean(gitOperation);
  const branch = item.branch?.trim();
  // While a git operation runs on the item, the chip is disabled and a spinner replaces the icon.
  const isBusy = runtime.drive.git?.isGitOp(item.id) ?? false;
  // Serves as tooltip and as accessible name, since the chip itself shows little more than a
  // number. An empty part is dropped along with its separator.
  const label = [
    repositorySummary(item, conflicts.length),
    distanceText(commitsAhead, commitsBehind),
  ]
    .filter(Boolean)
    .join(" · ");
  const ChangesIcon = count > 0 ? GitDiffIcon : GitBranchIcon;
  const Icon = isMerging ? GitMergeIcon : ChangesIcon;
  const open = (event: MouseEvent) => {
    // The chip stands inside a row, which must not take the press as one on itself.
    event.stopPropagation();
    void openCommitDialog(runtime, item.id);
  };
  return (
    <OverlayTooltip text={label}>
      <Chip
        type="button"
        tabIndex={-1}
        aria-label={label}
        disabled={isBusy}
        data-changed={count > 0 || isMerging || undefined}
        data-merging={isMerging || undefined}
        onClick={open}
      >
        {isBusy ? (
          <TreeRowSpinner>
            <SpinnerGapIcon size={12} />
          </TreeRowSpinner>
        ) : (
          <Icon size={12} weight="bold" />
        )}
        <Label>{count > 0 ? count : branch}</Label>
        {commitsBehind > 0 && <Distance>{commitsBehind}↓</Distance>}
        {commitsAhead > 0 && <Distance>{commitsAhead}↑</Distance>}
      </Chip>
    </OverlayTooltip>
  );
});

/**
 * The order matters: a merge with no conflicts left reads as ready to commit, though it has
 * uncommitted files as well. The branch is named only if nothing else is going on.
 */
function repositorySummary(item: DriveItem, conflictCount: number): string {
  const branch = item.branch?.trim();
  if (conflictCount > 0) return conflictsText(conflictCount);
  if (item.gitOperation === "merge") return t`Merge to commit`;
  if (item.gitOperation === "rebase") return t`A rebase is under way`;
  if (item.uncommittedCount) return commitSummary(item.uncommittedFiles);
  return branch ? t`Git branch ${branch}` : t`Git working tree clean`;
}
