/*
 * Lays out the side of a dialog where files are picked and the commit message is written. It keeps
 * no state: the files come through view, the message and flags as props, and edits go back through
 * callbacks. A running operation adds to the footer: any operation brings an abort button, and a
 * rebase also a note.
 */
import { plural, t } from "@lingui/core/macro";
import type { Ref } from "react";
import styled from "styled-components";
import type { GitOperation } from "#shared/types/changed-files.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { ShortcutHint } from "../../components/tooltip/shortcut-hint.tsx";
import { ChangedFiles, FileFilter, StagedCount } from "./changed-files.tsx";
import { AbortButton, RebaseNote, UnsavedNote } from "./operation-parts.tsx";
import { Failure, Footer, MessageField } from "./side-parts.ts";
import type { ChangedFilesView } from "./use-changed-files.ts";

const KeyHint = styled(ShortcutHint)`
  opacity: 0.7;

  kbd {
    min-width: 0;
    padding: 0 2px;
    background: none;
    color: inherit;
  }
`;

interface ChangesSideProps {
  view: ChangedFilesView;
  filterField: Ref<HTMLInputElement>;
  message: string;
  unsavedFiles: readonly string[];
  error: string | null;
  operation: GitOperation | null;
  isBusy: boolean;
  isCommitting: boolean;
  canCommit: boolean;
  onMessage(text: string): void;
  onCommit(): void;
  onAbort(): void;
}

/** A message that was begun earlier goes on there. */
function placeCaretAtEnd(field: HTMLTextAreaElement | null) {
  // Defined outside the component so that the ref stays the same function: React then calls it on
  // mounting, with the field, and on unmounting, with null. An inline function would run on each
  // render and throw the caret to the end while somebody edits in the middle.
  field?.setSelectionRange(field.value.length, field.value.length);
}

/** What has changed, and below it the commit that is being written. */
export function ChangesSide(props: ChangesSideProps) {
  const { view, filterField, message, error, operation, isCommitting, canCommit } = props;
  const { stagedCount } = view;
  // With 1 staged file it reads "Commit 1 file", with 3 "Commit 3 files"; while committing the
  // button shows another text.
  const label = plural(stagedCount, { one: "Commit # file", other: "Commit # files" });
  return (
    <>
      <StagedCount {...view} />
      <FileFilter ref={filterField} text={view.filter} onChange={view.setFilter} />
      <ChangedFiles view={view} />
      <Footer>
        {operation === "rebase" && <RebaseNote />}
        <MessageField
          ref={placeCaretAtEnd}
          value={message}
          placeholder={t`Commit message (required)`}
          aria-label={t`Commit message (required)`}
          onChange={({ target }) => props.onMessage(target.value)}
        />
        <UnsavedNote files={props.unsavedFiles} />
        {error && <Failure>{error}</Failure>}
        <PrimaryButton
          fullWidth
          $size="lg"
          disabled={!canCommit}
          right={<KeyHint combo="mod+Enter" />}
          onClick={props.onCommit}
        >
          {isCommitting ? t`Committing...` : label}
        </PrimaryButton>
        {operation && <AbortButton isBusy={props.isBusy} onAbort={props.onAbort} />}
      </Footer>
    </>
  );
}
