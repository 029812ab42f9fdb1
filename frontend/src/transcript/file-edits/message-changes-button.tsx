/*
 * Puts a button in a reply's footer that opens a popover with the files the reply changed. Whether
 * it is open is kept in the thread's display by message id, not in the component, which is how
 * opening a file can also close the list. The header acts on the whole message and the rows on
 * single files; both go through the same changes and undo objects of the thread. The components
 * are observers, so they redraw when the observable values they read change.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type {
  ChangedFileInfo,
  ChangeReviewRow,
} from "#shared/runtime/conversation/changes/review-rows.ts";
import type { MessageRowView } from "#shared/runtime/conversation/thread/display/messages/message-row-view.ts";
import { undoButtonTooltip } from "#shared/runtime/conversation/thread/operations/thread-undo.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { openDriveItem } from "#shared/runtime/files/open-drive-item.ts";
import { PrimaryButton, SecondaryButton } from "../../components/button/button.tsx";
import { ButtonPopover, PopoverButton } from "../../components/popover/button-popover.tsx";
import { raised } from "../../components/tokens/colors.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { FooterPopover } from "../rows/footer-popover.tsx";
import { FileEditRow, FileEditRows, type OpenChangedFile } from "./file-edit-rows.tsx";

/**
 * The aria-expanded rule keeps the trigger lit while its popover is open, even after the pointer
 * has left.
 */
const Trigger = styled.button`
  border: 0;
  background: none;
  color: inherit;
  white-space: nowrap;

  &:hover,
  &:focus-visible,
  &[aria-expanded="true"] {
    color: var(--text-primary);
  }
`;

/**
 * Stays at the top while the files scroll; the z-index puts it above them.
 */
const Header = styled.header`
  position: sticky;
  top: 0;
  z-index: 1;
  display: flex;
  align-items: center;
  gap: 6px;
  min-height: 42px;
  padding: 0 8px 0 12px;
  border-bottom: 1px solid var(--border);
  background: ${raised("--popover-bg")};

  h3 {
    flex: 1;
    font-size: 13px;
    font-weight: 500;
  }
`;

interface MessageChangesProps {
  view: MessageRowView;
  thread: Thread;
}

/** "· Changed 3 files" in the footer of a reply; it opens their list. */
export const MessageChangesButton = observer(function MessageChangesButton({
  view,
  thread,
}: MessageChangesProps) {
  const { display, runtime } = thread;
  // Without a footer there is no button, and the separating dot goes with it.
  const footer = runtime.changes.messageChangesFooter(view.id);
  if (!footer) return null;
  const setOpen = (isOpen: boolean) =>
    isOpen ? display.openMessageChanges(view.id) : display.closeMessageChanges(view.id);
  return (
    <>
      <span aria-hidden>·</span>
      <ButtonPopover open={display.isMessageChangesOpen(view.id)} onOpenChange={setOpen}>
        <PopoverButton>
          <Trigger title={footer.label}>{footer.label}</Trigger>
        </PopoverButton>
        <FooterPopover label={t`Changed files`}>
          <ChangesHeader view={view} thread={thread} />
          <ChangedFiles view={view} thread={thread} files={footer.files} />
        </FooterPopover>
      </ButtonPopover>
    </>
  );
});

/**
 * After an undo the button stays as "Redo", even if showUndo is then false. Undo takes the
 * message's id, while redo takes none. "Keep" is there only as long as the message has pending
 * paths, and is disabled while an undo is active or loading.
 */
const ChangesHeader = observer(function ChangesHeader({ view, thread }: MessageChangesProps) {
  const { changes } = thread.runtime;
  const { undo } = thread.operations;
  const { id, isUndone } = view;
  return (
    <Header>
      <h3>{t`Changed files`}</h3>
      {(view.showUndo || isUndone) && (
        <Tooltip content={undoButtonTooltip(isUndone)} side="top">
          <SecondaryButton
            $size="sm"
            loading={view.isUndoLoading}
            disabled={view.isUndoOperationLoading}
            onClick={() => (isUndone ? undo.redo() : undo.undo(id))}
          >
            {isUndone ? t`Redo` : t`Undo`}
          </SecondaryButton>
        </Tooltip>
      )}
      {changes.pendingPathsForMessage(id).length > 0 && (
        <PrimaryButton
          $size="sm"
          disabled={undo.isActive || undo.isLoading}
          onClick={() => changes.acceptAllForMessage(id)}
        >
          {t`Keep`}
        </PrimaryButton>
      )}
    </Header>
  );
});

const ChangedFiles = observer(function ChangedFiles({
  view,
  thread: { display, operations, runtime },
  files,
}: MessageChangesProps & { files: readonly ChangedFileInfo[] }) {
  const { changes } = runtime;
  // These rows carry the actions; the files from the footer serve only when there are none.
  const rows = changes.messageReviewRows(view.id);

  const open: OpenChangedFile = (filePath, containerId, computerId) => {
    // "unknown" is a placeholder and no path, so a click on it does nothing.
    if (filePath === "unknown") return;
    const hasOpened = openDriveItem(runtime, { filePath, containerId, computerId, wasThere: true });
    // The list stays open if the file could not be opened.
    if (hasOpened) display.closeMessageChanges(view.id);
  };
  // Looked up at the click, not at the drawing, so a row whose path is no longer pending finds
  // nothing and its buttons do nothing.
  const pathOf = (row: ChangeReviewRow) =>
    changes.pendingPathsForMessage(view.id).find(({ id }) => id === row.id);
  // Needs both the pending path and the change it belongs to, since a change is undone here for
  // one path only.
  const undo = (row: ChangeReviewRow) => {
    const path = pathOf(row);
    const change = path && changes.findChangeForPath(path);
    if (change) operations.undo.undoFile(change, path.path);
  };
  // A rejected accept is swallowed, so it does not surface as an unhandled rejection.
  const keep = (row: ChangeReviewRow) => {
    const path = pathOf(row);
    if (path) changes.acceptFile(path).catch(() => {});
  };

  // Without review rows the files are still listed and can be opened, but have no undo or keep.
  if (rows.length === 0) {
    return files.map((file) => <FileEditRow key={file.id} info={file} onOpen={open} />);
  }
  return <FileEditRows rows={rows} onOpenFile={open} onUndo={undo} onKeep={keep} />;
});
