import { t } from "@lingui/core/macro";
import { PrimaryButton, SecondaryButton } from "../../components/button/button.tsx";
import { MergeConflicts, type MergeConflictsProps } from "./merge-conflicts.tsx";
import { Failure, Footer, Tab, Tabs } from "./side-parts.ts";

interface MergeSideProps extends MergeConflictsProps {
  error: string | null;
  isCommitting: boolean;
  isBusy: boolean;
  canCommit: boolean;
  onCommit(): void;
  onAbort(): void;
}

/** A merge that waits for the user. */
export function MergeSide({
  error,
  isCommitting,
  isBusy,
  canCommit,
  onCommit,
  onAbort,
  ...conflicts
}: MergeSideProps) {
  return (
    <>
      <Tabs>
        <Tab aria-selected>{t`Merge conflicts`}</Tab>
      </Tabs>
      <MergeConflicts {...conflicts} />
      <Footer>
        {canCommit
          ? t`All conflicts are resolved. Commit the merge to end it.`
          : t`Resolve each conflicted file, then commit the merge.`}
        {error && <Failure>{error}</Failure>}
        <PrimaryButton fullWidth $size="lg" disabled={!canCommit} onClick={onCommit}>
          {isCommitting ? t`Committing...` : t`Commit merge`}
        </PrimaryButton>
        <SecondaryButton fullWidth $size="lg" disabled={isBusy} onClick={onAbort}>
          {t`Abort merge`}
        </SecondaryButton>
      </Footer>
    </>
  );
}
