/*
 * Builds the small text beside a file edit: the file's name, as a link if its path can be opened,
 * then a badge or a loading word. It is a plain function without hooks, so the caller gets null,
 * not an empty element, when there is neither name nor badge.
 */
import { t } from "@lingui/core/macro";
import type { KeyboardEvent, ReactNode, SyntheticEvent } from "react";
import styled from "styled-components";
import { fileEditBadge } from "#shared/runtime/conversation/thread/display/file-edit-lines.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { FileEditCardState } from "#shared/runtime/conversation/tool-calls/cards/file-edit-card.ts";
import { openDriveItem } from "#shared/runtime/files/open-drive-item.ts";
import { FileEditBadge } from "./file-edit-badge.tsx";

const FileLink = styled.span`
  cursor: pointer;

  &:is(:hover, :focus-visible) {
    color: var(--blue);
    text-decoration: underline;
  }
`;

/** The file's name and line counts, for the row of a write or delete. */
export function fileEditSubtitle(state: FileEditCardState, thread: Thread): ReactNode {
  const { editType, isDelete, isRunning, lineStats, awaitingHunks } = state;
  // A card that waits for an answer counts as finished for the badge.
  const isTerminal = state.isTerminal || state.isAsking;
  const badgeProps = { editType, isDelete, isRunning, lineStats, isTerminal };
  // Empty parts are skipped, so "src/app/" gives "app", and an empty path gives undefined.
  const name = state.displayPath.split("/").findLast(Boolean);
  // Asks with the same values that the badge is drawn with; if the two differed, the space before
  // it could be left dangling.
  const hasBadge =
    awaitingHunks || fileEditBadge(editType, isDelete, isRunning, lineStats, isTerminal) !== null;
  if (!name && !hasBadge) return null;

  const open = (event: SyntheticEvent) => {
    // Keeps the event from the row around the link, which would otherwise receive it too.
    event.stopPropagation();
    const { path: filePath, containerId, computerId } = state;
    openDriveItem(thread.runtime, { filePath, containerId, computerId });
  };
  // A span with the role of a link gets no click from Enter by itself.
  const openByKey = (event: KeyboardEvent) => event.key === "Enter" && open(event);
  return (
    <>
      {name && state.pathOpenable ? (
        <FileLink
          role="link"
          tabIndex={0}
          data-row-interactive="true"
          onClick={open}
          onKeyDown={openByKey}
        >
          {name}
        </FileLink>
      ) : (
        name
      )}
      {name && hasBadge && " "}
      {awaitingHunks ? t`Loading` : <FileEditBadge {...badgeProps} />}
    </>
  );
}
