/*
 * Connects the branch picker panel to the `GitStore`: the state of `git.branches` goes in as plain
 * props, and the actions that come back are turned into calls on the store. The panel holds no
 * state here, so a new filter or index shows once the store has changed and the observer renders
 * again.
 */
import { observer } from "mobx-react-lite";
import type { GitStore } from "#shared/runtime/files/git/git-store.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import type { BranchPickerAction, BranchPickerProps } from "../../overlay/git/git-actions.ts";
import { runtime } from "../../runtime.ts";

interface BranchPickerHostProps {
  git: GitStore;
  itemId: string;
}

/** Shows the branches of a repository to switch to. */
export const BranchPickerHost = observer(function BranchPickerHost(props: BranchPickerHostProps) {
  const { git, itemId } = props;
  const { branches } = git;
  // Reading each field during the render is what makes the observer follow it.
  const content: BranchPickerProps = {
    repoName: runtime.drive.data.driveItemNameMap.get(itemId) ?? "",
    filter: branches.filter,
    branches: branches.shownBranches,
    loading: branches.loading,
    switching: branches.switching,
    error: branches.error,
    selectedIdx: branches.selectedIdx,
  };
  const act = (action: BranchPickerAction) => {
    switch (action.type) {
      case "set-filter":
        return branches.setFilter(action.value);
      case "move":
        // The panel sends a step, not an index: at index 2 a delta of -1 asks for 1.
        return branches.setSelectedIdx(branches.selectedIdx + action.delta);
      case "hover":
        return branches.setSelectedIdx(action.index);
      case "switch":
        // Not waited for; `switching` and `error` tell the panel how it goes.
        return void git.switches.switchTo(itemId, action.branchName);
      case "close":
        return branches.close();
    }
  };
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.BranchPicker}
      contentProps={content}
      maxWidth={480}
      onAction={(action: PanelAction) => act(action as BranchPickerAction)}
      onOpenChange={() => branches.close()}
    />
  );
});
