/*
 * Lists the files that a merge touches and shows which still need the user. The
 * conflictMarkerCount of each file decides its look: undefined means it had no conflict, 0 that it
 * is resolved, and more that markers are left. The label on screen and the spoken one both come
 * from stateLabel, so they agree. The selection belongs to the caller, who gets clicks through
 * onSelect and passes the path back as selectedFile.
 */
import { t } from "@lingui/core/macro";
import { ArrowDownIcon } from "@phosphor-icons/react/ArrowDown";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { GitMergeIcon } from "@phosphor-icons/react/GitMerge";
import styled from "styled-components";
import { joinList } from "#shared/locale/lists.ts";
import type { ChangedFile } from "#shared/types/changed-files.ts";
import { RowList } from "../../components/list/row-list.tsx";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { FileRow, FileStatus, fileRowHeight, StatusBox } from "./changed-files.tsx";
import { FilePath } from "./file-path.tsx";
import { markColors } from "./file-status.ts";
import { ListNote } from "./list-note.tsx";

const Origin = styled.small`
  flex: none;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

export interface MergeConflictsProps {
  /** The files that the merge could not put together, and then all others that it has changed. */
  files: readonly ChangedFile[];
  /**
   * Null marks no row.
   */
  selectedFile: string | null;
  onSelect(path: string): void;
}

/** What a merge changes. */
export function MergeConflicts({ files, selectedFile, onSelect }: MergeConflictsProps) {
  if (files.length === 0) return <ListNote>{t`No merge conflicts found`}</ListNote>;
  // The path serves as key, as current key and as what a click reports, so it has to be unique
  // among the files.
  return (
    <RowList
      role="listbox"
      aria-label={t`Merge conflicts`}
      rows={files}
      rowHeight={fileRowHeight}
      keyOf={({ path }) => path}
      currentKey={selectedFile}
      speechOf={(file) => joinList([file.path, stateLabel(file)])}
    >
      {(file) => (
        <FileRow
          key={file.path}
          role="option"
          aria-selected={file.path === selectedFile}
          data-path={file.path}
          onClick={() => onSelect(file.path)}
        >
          {file.conflictMarkerCount === undefined ? (
            <>
              <ArrowDownIcon size={14} color="var(--text-muted)" />
              <FilePath path={file.path} />
              <Origin>{stateLabel(file)}</Origin>
              <FileStatus status={file.status} />
            </>
          ) : (
            <>
              <GitMergeIcon size={14} color="var(--warning)" />
              <FilePath path={file.path} />
              <ConflictStatus file={file} />
            </>
          )}
        </FileRow>
      )}
    </RowList>
  );
}

/**
 * Undefined has to be told apart from 0: a file with 0 did conflict and is done, one with 3 is
 * still conflicted, and one without a count came from the other side.
 */
function stateLabel({ conflictMarkerCount }: ChangedFile): string {
  if (conflictMarkerCount === undefined) return t`Theirs`;
  return conflictMarkerCount === 0 ? t`Resolved` : t`Conflicted`;
}

/**
 * Resolved and conflicted files share one color, so the icon and its label alone tell them apart.
 * The box holds no text, hence the image role and the spoken label.
 */
function ConflictStatus({ file }: { file: ChangedFile }) {
  const label = stateLabel(file);
  const Icon = file.conflictMarkerCount === 0 ? CheckIcon : GitMergeIcon;
  return (
    <Tooltip content={label}>
      <StatusBox role="img" aria-label={label} style={{ color: markColors.dot }}>
        <Icon size={10} weight="bold" />
      </StatusBox>
    </Tooltip>
  );
}
