import { t } from "@lingui/core/macro";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { GitDiffIcon } from "@phosphor-icons/react/GitDiff";
import { SpinnerGapIcon } from "@phosphor-icons/react/SpinnerGap";
import { observer } from "mobx-react-lite";
import type { MouseEvent } from "react";
import styled from "styled-components";
import type { DriveItem } from "#shared/runtime/drive/drive-items.ts";
import { openCommitDialog } from "#shared/runtime/drive/menu/repository-entries.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { TreeRowSpinner } from "../../components/tree/tree-row.tsx";
import { runtime } from "../../runtime.ts";
import { commitSummary } from "./commit-summary.ts";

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

  svg {
    flex: none;
  }
`;

const Label = styled.span`
  ${oneLine}
`;

/** How many files of a repository have changed, else its branch. It opens the commit dialog. */
export const RepoChip = observer(function RepoChip({ item }: { item: DriveItem }) {
  const count = item.uncommittedCount ?? 0;
  const branch = item.branch?.trim();
  const isBusy = runtime.drive.git?.isGitOp(item.id) ?? false;
  const rest = branch ? t`Git branch ${branch}` : t`Git working tree clean`;
  const label = count > 0 ? commitSummary(item.uncommittedFiles) : rest;
  const Icon = count > 0 ? GitDiffIcon : GitBranchIcon;
  const open = (event: MouseEvent) => {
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
        data-changed={count > 0 || undefined}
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
      </Chip>
    </OverlayTooltip>
  );
});
