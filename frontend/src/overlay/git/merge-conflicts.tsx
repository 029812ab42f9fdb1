import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { GitMergeIcon } from "@phosphor-icons/react/GitMerge";
import type { CommitDialogProps } from "#shared/runtime/git/commit-dialog-props.ts";
import { RowList } from "../../components/list/row-list.tsx";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { FileRow, fileRowHeight, StatusBox } from "./changed-files.tsx";
import { FilePath } from "./file-path.tsx";
import { markColors } from "./file-status.ts";
import { ListNote } from "./list-note.tsx";

export interface MergeConflictsProps {
  files: CommitDialogProps["conflictFiles"];
  selectedFile: string | null;
  onSelect(path: string): void;
}

/** The files that a merge could not put together. */
export function MergeConflicts({ files, selectedFile, onSelect }: MergeConflictsProps) {
  if (files.length === 0) return <ListNote>{t`No merge conflicts found`}</ListNote>;
  return (
    <RowList
      role="listbox"
      aria-label={t`Merge conflicts`}
      rows={files}
      rowHeight={fileRowHeight}
      keyOf={({ path }) => path}
      currentKey={selectedFile}
    >
      {({ path, conflictMarkerCount }) => {
        const isResolved = !conflictMarkerCount;
        const label = isResolved ? t`Resolved` : t`Conflicted`;
        const isSelected = path === selectedFile;
        return (
          <FileRow
            key={path}
            role="option"
            aria-selected={isSelected}
            data-path={path}
            onClick={() => onSelect(path)}
          >
            <GitMergeIcon size={14} color="var(--warning)" />
            <FilePath path={path} />
            <Tooltip content={label}>
              <StatusBox role="img" aria-label={label} style={{ color: markColors.dot }}>
                {isResolved ? (
                  <CheckIcon size={10} weight="bold" />
                ) : (
                  <GitMergeIcon size={10} weight="bold" />
                )}
              </StatusBox>
            </Tooltip>
          </FileRow>
        );
      }}
    </RowList>
  );
}
