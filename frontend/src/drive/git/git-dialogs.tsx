import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { GitStore } from "#shared/runtime/git/git-store.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { runtime } from "../../runtime.ts";
import { BranchPickerHost } from "./branch-picker-host.tsx";
import { CommitDialogHost } from "./commit-dialog-host.tsx";
import { questionZIndex } from "./question-z-index.ts";

/** What the repositories of the drive show and ask. */
export const GitDialogs = observer(function GitDialogs({ git }: { git: GitStore }) {
  return (
    <>
      {git.commitModalItemId ? (
        <CommitDialogHost git={git} itemId={git.commitModalItemId} />
      ) : (
        git.branches.itemId && <BranchPickerHost git={git} itemId={git.branches.itemId} />
      )}
      <SwitchQuestion git={git} />
      <PushFailure git={git} />
    </>
  );
});

const SwitchQuestion = observer(function SwitchQuestion({ git }: { git: GitStore }) {
  const { switchConfirm } = git.branches;
  if (!switchConfirm) return null;
  const { itemId, branch } = switchConfirm;
  const name = runtime.drive.data.driveItemNameMap.get(itemId) || t`this repo`;
  return (
    <ConfirmPrompt
      title={t`Switch to ${branch}?`}
      description={t`${name} has uncommitted changes. They'll move with you to ${branch}, and the switch will be cancelled if any of them would be overwritten.`}
      confirmLabel={t`Switch anyway`}
      zIndex={questionZIndex}
      onConfirm={() => void git.confirmBranchSwitch()}
      onCancel={() => git.cancelBranchSwitch()}
    />
  );
});

const PushFailure = observer(function PushFailure({ git }: { git: GitStore }) {
  const { pushFailure } = git;
  if (!pushFailure) return null;
  const close = () => git.clearPushFailure();
  return (
    <ConfirmPrompt
      title={pushFailure.title}
      description={pushFailure.message}
      confirmLabel={t`OK`}
      hideCancel
      zIndex={questionZIndex}
      onConfirm={close}
      onCancel={close}
    />
  );
});
