/*
 * Shows how many files await a decision, and opens a panel in which they are kept or undone singly
 * or together. The thread's review object is the shared state: the chip reads its count and line
 * totals, the rows and buttons call its methods, and the observers redraw from what these change.
 * Whether the panel is open is kept in the thread's display, not here. Undoing all goes through a
 * question held in the review's confirmation.
 */
import { plural, t } from "@lingui/core/macro";
import { FileIcon } from "@phosphor-icons/react/File";
import { observer } from "mobx-react-lite";
import { type MouseEvent, useEffect } from "react";
import styled from "styled-components";
import {
  type FileReview,
  fileEditsPanel,
} from "#shared/runtime/conversation/thread/operations/file-review.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { openDriveItem } from "#shared/runtime/files/open-drive-item.ts";
import { PrimaryButton, SecondaryButton } from "../../components/button/button.tsx";
import { ButtonPopover, PopoverButton } from "../../components/popover/button-popover.tsx";
import { useShortcuts } from "../../components/shortcut/use-shortcut.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { FileEditRows, type OpenChangedFile } from "../../transcript/index.ts";
import { ChipButton, ChipFrame, ChipPanel } from "./chip.tsx";
import { ConfirmBubble } from "./confirm-bubble.tsx";
import { LineStatsTicker } from "./line-stats-ticker.tsx";

/** A disabled button gets no events, and its tooltip has to say why it is. */
const TooltipTarget = styled.span`
  display: flex;
`;

/** The files that the agent has changed, and that are neither kept nor undone yet. */
export const FileEditsBadge = observer(function FileEditsBadge({ store }: { store: Thread }) {
  const { display, fileReview: review, runtime } = store;
  const { fileCount: editCount, lineStats } = review;
  const isOpen = display.activePanel === fileEditsPanel;

  // Both guards are functions, so they read the thread's state at the moment of the key press
  // rather than at the last render. Keeping also refuses a held key, so one long press can't keep
  // files that arrive meanwhile.
  const takesKeys = () => store.takesKeys && !display.panelDemo;
  // What the agent asks is answered by the same keys.
  const mayKeep = () =>
    takesKeys() && !store.operations.requiredAction && !store.runtime.shortcut.isRepeat;
  useShortcuts(
    {
      "mod+Enter": { name: t`Keep all`, handler: () => mayKeep() && review.keepAll() },
      "mod+Backspace": { name: t`Undo all`, handler: () => takesKeys() && review.toggleUndoAll() },
    },
    {},
    [store],
  );

  // The effect stands before the early return because hooks must run on every render. Without it
  // the panel would stay the active one after the last file is settled, and spring open again with
  // the next edit.
  useEffect(() => {
    if (isOpen && editCount === 0) display.closePanel();
  }, [display, isOpen, editCount]);

  if (editCount === 0) return null;
  const label = plural(editCount, { one: "# file edited", other: "# files edited" });
  // The one element is placed in the chip and in the panel header, and each place keeps its own
  // rolling state.
  const ticker = lineStats && <LineStatsTicker {...lineStats} />;
  const toggle = () => display.togglePanel(fileEditsPanel);
  const open: OpenChangedFile = (filePath, containerId, computerId) => {
    // A path that reads "unknown" leads nowhere, and the panel demo opens no files.
    if (filePath === "unknown" || display.panelDemo) return;
    openDriveItem(runtime, { filePath, containerId, computerId, wasThere: true });
  };

  return (
    <>
      <ChipFrame>
        <ChipButton
          icon={<FileIcon size={14} />}
          label={label}
          aria-expanded={isOpen}
          onClick={toggle}
        >
          {ticker}
        </ChipButton>
      </ChipFrame>
      {isOpen && (
        <ChipPanel
          label={label}
          detail={ticker}
          controls={<Controls review={review} />}
          onClose={toggle}
        >
          <Files review={review} onOpenFile={open} />
        </ChipPanel>
      )}
    </>
  );
});

interface FilesProps {
  review: FileReview;
  onOpenFile: OpenChangedFile;
}

/**
 * Reads the rows in an observer of its own, so a change within them need not redraw the whole
 * badge.
 */
const Files = observer(function Files({ review, onOpenFile }: FilesProps) {
  return (
    <FileEditRows
      rows={review.rows}
      onOpenFile={onOpenFile}
      onUndo={({ id }) => review.undo(id)}
      onKeep={({ id }) => review.keep(id)}
    />
  );
});

const Controls = observer(function Controls({ review }: { review: FileReview }) {
  // One row that can't be restored disables undoing all; its reason, if it has one, replaces the
  // tooltip's text, and the shortcut is no longer shown.
  const { confirmation, unrestorableRow } = review;
  // Unmounting the controls, or getting another review, drops an open question, which could
  // otherwise still be waiting when the panel opens again.
  useEffect(() => () => review.dismiss(), [review]);

  const toggle = (event: MouseEvent) => {
    // The popover would close the question about one file, and not ask about all.
    event.preventDefault();
    review.toggleUndoAll();
  };
  return (
    <>
      <ButtonPopover open={confirmation !== null} onOpenChange={() => review.dismiss()}>
        <Tooltip
          content={unrestorableRow?.restoreDisabledReason ?? t`Undo all`}
          shortcut={unrestorableRow ? undefined : "mod+backspace"}
          delayDuration={300}
        >
          <TooltipTarget>
            <PopoverButton>
              <SecondaryButton $size="sm" disabled={unrestorableRow !== undefined} onClick={toggle}>
                {t`Undo all`}
              </SecondaryButton>
            </PopoverButton>
          </TooltipTarget>
        </Tooltip>
        {confirmation && (
          <ConfirmBubble
            {...confirmation}
            side="top"
            onConfirm={() => review.confirm()}
            onCancel={() => review.dismiss()}
          />
        )}
      </ButtonPopover>
      <Tooltip content={t`Keep all`} shortcut="mod+enter" delayDuration={300}>
        <PrimaryButton $size="sm" onClick={() => review.keepAll()}>{t`Keep all`}</PrimaryButton>
      </Tooltip>
    </>
  );
});
