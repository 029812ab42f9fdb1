/*
 * Shows the commit dialog for one repository and turns its actions into calls on the `GitStore`
 * and on its parts for branches, commits and merges. State flows one way, from
 * `commit.overlayProps` into the panel, and comes back changed after an action. The one thing kept
 * locally is whether the question about aborting a merge is open, as that action has to be
 * confirmed first.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { GitStore } from "#shared/runtime/files/git/git-store.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import type { CommitDialogAction } from "../../overlay/git/git-actions.ts";
import { questionZIndex } from "./question-z-index.ts";

interface CommitDialogHostProps {
  git: GitStore;
  itemId: string;
}

/**
 * `itemId` goes along with the calls that work on a repository by its id; the others rely on what
 * the store already has open.
 */
export const CommitDialogHost = observer(function CommitDialogHost(props: CommitDialogHostProps) {
  const { git, itemId } = props;
  const { branches, commit } = git;
  // Lives as long as the dialog is mounted, so closing the dialog drops an open question too.
  const [asksToAbort, setAsksToAbort] = useState(false);
  const act = (action: CommitDialogAction) => {
    switch (action.type) {
      case "close":
        return git.closeCommitModal();
      case "load-branches":
        // `void` marks promises that are not waited for, here and below. Their outcome is not
        // handled in this component.
        return void git.loadBranches(itemId);
      case "set-branch-filter":
        return branches.setFilter(action.value);
      case "hover-branch":
        return branches.setSelectedIdx(action.index);
      case "switch-branch":
        return void git.switches.switchTo(itemId, action.branchName);
      case "fetch":
        return void git.fetch(itemId);
      case "pull":
        return void git.pull(itemId);
      case "push":
        return void git.push(itemId);
      case "abort-merge":
        // Only asks. The merge is aborted in `onConfirm` of the prompt below.
        return setAsksToAbort(true);
      case "commit-merge":
        return void git.merges.commit();
      case "show-version":
        return git.showVersion(action.version);
      case "solve":
        return void git.merges.solve(action.version);
      case "load-changes":
        return git.refresh(itemId);
      case "load-history":
        return git.loadHistory();
      case "select-history":
        return commit.setSelectedHistorySha(action.sha);
      case "set-message":
        return commit.setMessage(action.value);
      case "toggle-file":
        return commit.toggleFile(action.path);
      case "select-file":
        return git.selectFile(action.path);
      // Both go to the same toggle, and which of the two was asked is not passed on.
      case "stage-all":
      case "unstage-all":
        return commit.toggleAll();
      case "commit":
        return void git.commitFromModal();
    }
  };
  return (
    <>
      <OverlayModal
        open
        contentKey={PanelContentKey.CommitModal}
        contentProps={{ ...commit.overlayProps }}
        maxWidth={1260}
        zIndex={3000}
        onAction={(action) => act(action as CommitDialogAction)}
        onOpenChange={() => git.closeCommitModal()}
      />
      {asksToAbort && (
        <ConfirmPrompt
          title={t`Abort merge?`}
          description={t`This will stop the merge and discard conflict markers from this merge attempt.`}
          confirmLabel={t`Abort merge`}
          danger
          zIndex={questionZIndex}
          onConfirm={() => {
            // The question closes at once, without waiting for the abort to end.
            setAsksToAbort(false);
            void git.merges.abort(itemId);
          }}
          onCancel={() => setAsksToAbort(false)}
        />
      )}
    </>
  );
});
