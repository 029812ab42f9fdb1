/*
 * Shows the conflicts in a list, with a footer below that says what to do next and holds the
 * buttons to commit or abort. The operation sets the wording and decides whether the rebase note
 * and the abort button appear. The props for the list itself are collected by the rest pattern and
 * passed on unchanged.
 */
import { t } from "@lingui/core/macro";
import type { GitOperation } from "#shared/types/changed-files.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { MergeConflicts, type MergeConflictsProps } from "./merge-conflicts.tsx";
import { AbortButton, RebaseNote, UnsavedNote } from "./operation-parts.tsx";
import { Failure, Footer, Tab, Tabs } from "./side-parts.ts";

interface MergeSideProps extends MergeConflictsProps {
  /** Null for conflicts that nothing has to end, as those of a stash. */
  operation: GitOperation | null;
  unsavedFiles: readonly string[];
  error: string | null;
  /**
   * Changes only the button's label; canCommit alone locks it.
   */
  isCommitting: boolean;
  isBusy: boolean;
  /**
   * Also picks the footer's text, which reads it as "all conflicts are resolved".
   */
  canCommit: boolean;
  onCommit(): void;
  onAbort(): void;
}

/** A merge that waits for the user, or other conflicts. */
export function MergeSide({
  operation,
  unsavedFiles,
  error,
  isCommitting,
  isBusy,
  canCommit,
  onCommit,
  onAbort,
  ...conflicts
}: MergeSideProps) {
  // A rebase and a null operation share the other wording, "Mark as resolved", since no merge
  // commit ends them.
  const isMerge = operation === "merge";
  const commitLabel = isMerge ? t`Commit merge` : t`Mark as resolved`;
  return (
    <>
      <Tabs>
        <Tab aria-selected>{t`Merge conflicts`}</Tab>
      </Tabs>
      <MergeConflicts {...conflicts} />
      <Footer>
        <span>{isMerge ? mergeText(canCommit) : conflictsText(canCommit)}</span>
        {operation === "rebase" && <RebaseNote />}
        <UnsavedNote files={unsavedFiles} />
        {error && <Failure>{error}</Failure>}
        <PrimaryButton fullWidth $size="lg" disabled={!canCommit} onClick={onCommit}>
          {isCommitting ? t`Committing...` : commitLabel}
        </PrimaryButton>
        {operation && <AbortButton isBusy={isBusy} onAbort={onAbort} />}
      </Footer>
    </>
  );
}

function mergeText(isSolved: boolean): string {
  return isSolved
    ? t`All conflicts are resolved. Commit the merge to end it.`
    : t`Resolve each conflicted file, then commit the merge.`;
}

function conflictsText(isSolved: boolean): string {
  return isSolved ? t`All conflicts are resolved.` : t`Resolve each conflicted file.`;
}
