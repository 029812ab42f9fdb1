import { t } from "@lingui/core/macro";

/** To go on with a rebase can run programs that its list names, so only a terminal does. */
export function RebaseNote() {
  return (
    <span>{t`A rebase is under way. To go on, run "git rebase --continue" in a terminal.`}</span>
  );
}
