import { t } from "@lingui/core/macro";
import { SecondaryButton } from "../../components/button/button.tsx";

/** To go on with a rebase can run programs that its list names, so only a terminal does. */
export function RebaseNote() {
  return (
    <span>{t`A rebase is under way. To go on, run "git rebase --continue" in a terminal.`}</span>
  );
}

/** Gives up what the repository is in the middle of. */
export function AbortButton({ isBusy, onAbort }: { isBusy: boolean; onAbort(): void }) {
  return (
    <SecondaryButton fullWidth $size="lg" disabled={isBusy} onClick={onAbort}>
      {t`Abort merge`}
    </SecondaryButton>
  );
}
