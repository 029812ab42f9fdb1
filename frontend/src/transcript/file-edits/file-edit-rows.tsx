/*
 * Draws a list of changed files, each row being one wide button that opens the file, with room for
 * actions beside it. FileEditRow needs only the file's info and can stand alone; FileEditRows
 * turns review rows into such rows and adds their buttons. Nothing here keeps state: opening,
 * undoing and keeping all go to the callbacks of the caller.
 */
import { t } from "@lingui/core/macro";
import { ArrowCounterClockwiseIcon } from "@phosphor-icons/react/ArrowCounterClockwise";
import { CheckIcon } from "@phosphor-icons/react/Check";
import type { ReactNode } from "react";
import styled from "styled-components";
import {
  type ChangedFileInfo,
  type ChangeReviewRow,
  reviewRowDirLabel,
  reviewRowFileInfo,
} from "#shared/runtime/conversation/changes/review-rows.ts";
import { fileTypeIconName } from "#shared/runtime/ground/icons/file-type-icon.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import { FileTypeImage } from "../../components/icon/file-type-image.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { FileEditBadge } from "./file-edit-badge.tsx";

/**
 * The border belongs to a row that follows another, so three rows have two lines between them and
 * none at the edges.
 */
const Row = styled.div`
  display: flex;
  align-items: center;
  min-height: 34px;
  font-size: 13px;

  & + & {
    border-top: 1px solid var(--border);
  }
`;

/** Fills all of the row that the actions leave. */
const Opener = styled.button`
  display: flex;
  flex: 1;
  align-items: center;
  align-self: stretch;
  gap: 8px;
  min-width: 0;
  padding: 0 12px;
  border: 0;
  background: none;
  color: var(--text-primary);
  text-align: left;

  &:hover span,
  &:focus-visible span {
    color: var(--accent);
  }
`;

/**
 * Without the zero minimum a flex item is not narrowed below its content, and a long path would
 * push the badge out of the row.
 */
const Path = styled.span`
  display: flex;
  min-width: 0;
`;

/**
 * Against the file name's default shrink of 1, the folder gives up nearly all the missing width.
 * Only when it is down to 24px does the name begin to be cut.
 */
const Folder = styled.span`
  ${oneLine}
  flex-shrink: 10000;
  min-width: 24px;
  color: var(--text-muted);
`;

const FileName = styled.span`
  ${oneLine}
`;

/**
 * It never shrinks, so a long path cannot squeeze the buttons.
 */
const Actions = styled.div`
  display: flex;
  flex: none;
  gap: 2px;
  padding-right: 8px;
`;

const HistoryNote = styled.p`
  padding: 6px 12px;
  color: var(--text-muted);
  font-size: 11px;
`;

export type OpenChangedFile = (
  filePath: string,
  containerId: string | null,
  computerId: string | null,
) => void;

interface FileEditRowProps {
  info: ChangedFileInfo;
  onOpen: OpenChangedFile;
  actions?: ReactNode;
}

/**
 * The group carries the file's name because the action buttons have the same titles in each row.
 * The actions stay outside the opener, as a button may not contain another.
 */
export function FileEditRow({ info, onOpen, actions }: FileEditRowProps) {
  const { filePath, fileName, editType, lineStats } = info;
  const folder = reviewRowDirLabel(info);
  return (
    <Row role="group" aria-label={fileName}>
      <Opener type="button" onClick={() => onOpen(filePath, info.containerId, info.computerId)}>
        <FileTypeImage iconName={fileTypeIconName(fileName)} size={14} />
        <Tooltip content={filePath} side="top" delayDuration={300}>
          <Path>
            {folder && <Folder>{folder}</Folder>}
            <FileName>{fileName}</FileName>
          </Path>
        </Tooltip>
        <FileEditBadge
          editType={editType}
          isDelete={editType === "unlink"}
          isRunning={false}
          lineStats={lineStats}
        />
      </Opener>
      {actions && <Actions>{actions}</Actions>}
    </Row>
  );
}

interface FileEditRowsProps {
  rows: readonly ChangeReviewRow[];
  onOpenFile: OpenChangedFile;
  onUndo(row: ChangeReviewRow): void;
  onKeep(row: ChangeReviewRow): void;
}

/** Changed files, each with "Undo" and "Keep" unless its history has expired. */
export function FileEditRows({ rows, onOpenFile, onUndo, onKeep }: FileEditRowsProps) {
  // One note stands above the list for all expired rows; its words come from the first of them.
  const note = rows.find((row) => row.historyOnly)?.unavailableMessage;
  // When undo is disabled, the reason takes the place of its title. The click's detail counts
  // clicks in a row: 1 for a single click and 0 from the keyboard both pass, while 2, the second
  // half of a double click, is ignored.
  const actionsOf = (row: ChangeReviewRow) => (
    <>
      <IconButton
        $variant="plain"
        $size="sm"
        title={row.restoreDisabledReason ?? t`Undo`}
        disabled={!row.restoreEnabled}
        // The second half of a double click may find the next file under the pointer.
        onClick={({ detail }) => detail < 2 && onUndo(row)}
      >
        <ArrowCounterClockwiseIcon size={14} />
      </IconButton>
      <IconButton $variant="plain" $size="sm" title={t`Keep`} onClick={() => onKeep(row)}>
        <CheckIcon size={14} />
      </IconButton>
    </>
  );
  return (
    <>
      {note && <HistoryNote>{note}</HistoryNote>}
      {rows.map((row) => (
        <FileEditRow
          key={row.id}
          info={reviewRowFileInfo(row)}
          onOpen={onOpenFile}
          actions={!row.historyOnly && actionsOf(row)}
        />
      ))}
    </>
  );
}
