/*
 * Gathers the dialogs and questions that the `GitStore` can call for, and mounts each while the
 * state behind it is set. Nothing is opened from here: the store sets a field such as
 * `switchConfirm` or `pushFailure`, the observer renders, and the answer goes back as a call on
 * the store. The questions are drawn with `questionZIndex`, so that they can appear over the
 * commit dialog that led to them.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { lastPathSegment } from "#shared/last-path-segment.ts";
import type { GitCommit } from "#shared/runtime/files/git/commit-dialog-props.ts";
import type { GitStore } from "#shared/runtime/files/git/git-store.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { runtime } from "../../runtime.ts";
import { BranchPickerHost } from "./branch-picker-host.tsx";
import { CommitDialogHost } from "./commit-dialog-host.tsx";
import { questionZIndex } from "./question-z-index.ts";

/** More would fill the question. */
const namedCommits = 5;

/** What the repositories of the drive show and ask. */
export const GitDialogs = observer(function GitDialogs({ git }: { git: GitStore }) {
  // The commit dialog goes first. It works on the same `git.branches`, so the picker must not show
  // while it is open, even if `branches.itemId` is set.
  return (
    <>
      {git.commitModalItemId ? (
        <CommitDialogHost git={git} itemId={git.commitModalItemId} />
      ) : (
        git.branches.itemId && <BranchPickerHost git={git} itemId={git.branches.itemId} />
      )}
      <SwitchQuestion git={git} />
      <SolveQuestion git={git} />
      <PushFailure git={git} />
    </>
  );
});

/**
 * Asks before a switch in one of two forms, depending on whether commits would be left on no
 * branch.
 */
const SwitchQuestion = observer(function SwitchQuestion({ git }: { git: GitStore }) {
  const { switchConfirm } = git.branches;
  if (!switchConfirm) return null;
  const { itemId, branch, hasChanges, looseCommits } = switchConfirm;
  const name = runtime.drive.data.driveItemNameMap.get(itemId) || t`this repo`;
  const changesText = t`${name} has uncommitted changes. They'll move with you to ${branch}, and the switch will be cancelled if any of them would be overwritten.`;
  const frame = { title: t`Switch to ${branch}?`, zIndex: questionZIndex };
  const cancel = () => git.switches.cancel();
  // Without loose commits there is nothing to keep, so the shorter question about uncommitted
  // changes is enough.
  const [newest] = looseCommits;
  if (!newest) {
    return (
      <ConfirmPrompt
        {...frame}
        description={changesText}
        confirmLabel={t`Switch anyway`}
        onConfirm={() => void git.switches.confirm()}
        onCancel={cancel}
      />
    );
  }
  // Named after the first of the loose commits: one with the short hash `a1b2c3d` gives
  // `kept-a1b2c3d`.
  const newBranch = `kept-${newest.shortSha}`;
  // The part about changes starts with a line break of its own, which leaves an empty line before
  // it once all are joined.
  const texts = [
    t`These commits are on no branch, and would be left behind:`,
    looseCommitsText(looseCommits),
    t`A new branch, ${newBranch}, can keep them.`,
    hasChanges && `\n${changesText}`,
  ];
  // Three ways out: confirming passes the name of the new branch, the second button switches
  // without one, and cancelling does not switch.
  return (
    <ConfirmPrompt
      {...frame}
      description={texts.filter(Boolean).join("\n")}
      confirmLabel={t`Keep and switch`}
      secondaryLabel={t`Leave them`}
      onConfirm={() => void git.switches.confirm(newBranch)}
      onSecondary={() => void git.switches.confirm()}
      onCancel={cancel}
    />
  );
});

/** The newest of them, a line each. */
function looseCommitsText(commits: readonly GitCommit[]): string {
  // Of eight commits five are named, followed by "and 3 more". With five or fewer the rest is 0
  // and that line is dropped.
  const lines = commits.slice(0, namedCommits).map(({ subject }) => `• ${subject}`);
  const rest = commits.length - lines.length;
  return [...lines, rest > 0 && t`and ${rest} more`].filter(Boolean).join("\n");
}

/**
 * Asks before a conflict is settled in a way that could lose work. The store keeps the path and
 * the chosen solution until `confirmSolve` or `cancelSolve` is called.
 */
const SolveQuestion = observer(function SolveQuestion({ git }: { git: GitStore }) {
  const { solveConfirm } = git.merges;
  if (!solveConfirm) return null;
  const name = lastPathSegment(solveConfirm.path);
  // "file" means taking the file as it stands, markers included; each other solution puts a chosen
  // version in its place.
  const question =
    solveConfirm.solution === "file"
      ? {
          title: t`Keep ${name} as it is?`,
          description: t`The conflict in this file is still open. The merge would take the file as it stands, with all conflict markers.`,
          confirmLabel: t`Keep as it is`,
        }
      : {
          title: t`Replace ${name}?`,
          description: t`Somebody has worked on this file since the merge began. The version that you have chosen takes the place of that.`,
          confirmLabel: t`Replace`,
        };
  return (
    <ConfirmPrompt
      {...question}
      danger
      zIndex={questionZIndex}
      onConfirm={() => void git.merges.confirmSolve()}
      onCancel={() => git.merges.cancelSolve()}
    />
  );
});

/**
 * Tells why a push failed. With an `itemId` it offers to pull; without one it is a plain notice
 * whose only button closes it.
 */
const PushFailure = observer(function PushFailure({ git }: { git: GitStore }) {
  const { pushFailure } = git;
  if (!pushFailure) return null;
  const { title, message, itemId } = pushFailure;
  const close = () => git.clearPushFailure();
  const pull = () => {
    // Clears the failure first, so the question is gone while the pull runs. `itemId` was read
    // before that and is still there.
    close();
    if (itemId) void git.pull(itemId);
  };
  return (
    <ConfirmPrompt
      title={title}
      description={message}
      confirmLabel={itemId ? t`Pull` : t`OK`}
      hideCancel={!itemId}
      zIndex={questionZIndex}
      onConfirm={pull}
      onCancel={close}
    />
  );
});
