import { t } from "@lingui/core/macro";
import { joinList } from "#shared/locale/lists.ts";
import { SecondaryButton } from "../../components/button/button.tsx";

/** To go on with a rebase can run programs that its list names, so only a terminal does. */
export function RebaseNote() {
  return (
    <span>{t`A rebase is under way. To go on, run "git rebase --continue" in a terminal.`}</span>
  );
}

/** What is typed into an open file is no change of the repository before it is saved. */
export function UnsavedNote({ files }: { files: readonly string[] }) {
  const names = joinList(files);
  return files.length > 0 && <span>{t`Unsaved changes are left out: ${names}`}</span>;
}

/** Gives up what the repository is in the middle of. */
export function AbortButton({ isBusy, onAbort }: { isBusy: boolean; onAbort(): void }) {
  return (
    <SecondaryButton fullWidth $size="lg" disabled={isBusy} onClick={onAbort}>
      {t`Abort merge`}
    </SecondaryButton>
  );
}
