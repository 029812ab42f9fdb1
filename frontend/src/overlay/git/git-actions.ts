import type { GitBranch } from "#shared/runtime/files/git/branch-picker-state.ts";
import type { SyncMode } from "#shared/runtime/files/git/commit-dialog-props.ts";
import type { Solution } from "#shared/runtime/ground/api/git-api.ts";

/** What the user asks for in the commit dialog. */
export type CommitDialogAction =
  | { type: "close" | "load-branches" | "load-changes" | "load-history" }
  | { type: SyncMode | "abort-merge" | "commit-merge" | "commit" }
  | { type: "stage-all" | "unstage-all" }
  | { type: "set-branch-filter" | "set-message"; value: string }
  | { type: "hover-branch"; index: number }
  | { type: "switch-branch"; branchName: string }
  | { type: "select-history"; sha: string }
  | { type: "toggle-file" | "select-file"; path: string }
  | { type: "show-version" | "solve"; version: Solution };

export type BranchPickerProps = {
  repoName: string;
  filter: string;
  /** The branches that match the filter. */
  branches: readonly GitBranch[];
  loading: boolean;
  /** The name of the branch that a running switch leads to. */
  switching: string | null;
  error: string | null;
  selectedIdx: number;
};

export type BranchPickerAction =
  | { type: "set-filter"; value: string }
  | { type: "move"; delta: 1 | -1 }
  | { type: "hover"; index: number }
  | { type: "switch"; branchName: string }
  | { type: "close" };
