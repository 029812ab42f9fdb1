/*
 * Offers the git actions that fit the state an item carries, and opens the git store only when one
 * of them runs. A store that can't be opened becomes a toast and null in openGit, so its callers
 * have no error of that kind to handle.
 */
import { t } from "@lingui/core/macro";
import { toError } from "../../../../to-error.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { awaitDialog } from "../../../ground/page/await-dialog.ts";
import type { GitStore } from "../../git/git-store.ts";
import type { DriveItem } from "../drive-items.ts";
import type { MenuEntry } from "./menu-entry.ts";

/** What can be done with a repository now. */
export function repositoryEntries(runtime: AppRuntime, item: DriveItem): MenuEntry[] {
  // Missing counts read as zero: an item with a branch and nothing else gets just the check for
  // updates and the switch of branch.
  const { id, gitOperation, uncommittedCount = 0, commitsAhead = 0, commitsBehind = 0 } = item;
  // It is still being cloned.
  if (!item.branch) return [];
  // The entry's id shadows the item's id here; the actions passed in still close over the item's.
  const entry = (id: string, label: string, act: (git: GitStore) => unknown) => {
    return { id, label, run: () => void withGit(runtime, act) };
  };
  // Asks first, and pushes only on a yes. The store is already open by then, as withGit calls
  // this.
  const push = async (git: GitStore) => {
    const isWanted = await runtime.confirm({
      title: t`Push changes?`,
      description: t`Push the local commits to the connected remote repository.`,
      confirmLabel: t`Push`,
    });
    if (isWanted) await git.push(id);
  };
  return [
    entry("gitFetch", t`Check for updates`, (git) => git.fetch(id)),
    ...(commitsBehind > 0 ? [entry("gitPull", t`Pull`, (git) => git.pull(id))] : []),
    ...(uncommittedCount > 0 || gitOperation
      ? [{ id: "gitCommit", label: t`Commit`, run: () => void openCommitDialog(runtime, id) }]
      : []),
    ...(commitsAhead > 0 ? [entry("gitPush", t`Push`, push)] : []),
    entry("gitBranch", t`Switch branch`, (git) => git.loadBranches(id)),
  ];
}

export function openCommitDialog(runtime: AppRuntime, itemId: string): Promise<void> {
  return awaitDialog(runtime, openGit(runtime), (git) => git.openCommitModal(itemId));
}

async function withGit(runtime: AppRuntime, act: (git: GitStore) => unknown): Promise<void> {
  const git = await openGit(runtime);
  // For null the toast has already been shown, so the action is just skipped.
  if (git) await act(git);
}

/** A toast tells when the code for it can't come. */
function openGit({ drive, toast }: AppRuntime): Promise<GitStore | null> {
  return drive.openGit().catch((error) => {
    toast.error(toError(error).message);
    return null;
  });
}
