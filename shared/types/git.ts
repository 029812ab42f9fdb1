/** What the dialogs of a repository show and report. Plain data: it crosses to the page that draws panels. */

export interface ChangedFile {
  path: string;
  /** The letters of `git status`, without blanks: "M", "??", "UU". */
  status: string;
  /** Only for files with conflicts. */
  conflictMarkerCount?: number;
}

/** One that the user can leave out of a commit. */
export interface StagedFile extends ChangedFile {
  staged: boolean;
}

export interface GitBranch {
  name: string;
  current: boolean;
}

export interface GitCommit {
  sha: string;
  shortSha: string;
  author: string;
  timestamp: number;
  subject: string;
}

export type SyncMode = "fetch" | "pull" | "push";

/** What the button for the remote does now. */
export interface SyncAction {
  mode: SyncMode;
  displayLabel: string;
  ahead: number;
  behind: number;
  busy: boolean;
  disabled: boolean;
}

export interface SyncCommand {
  type: SyncMode | "abort-merge";
  label: string;
  disabled: boolean;
}

export type CommitDialogProps = {
  files: readonly StagedFile[];
  /** Empty when there is none. */
  branch: string;
  message: string;
  committing: boolean;
  selectedFile: string | null;
  /** Of the selected file, as is its whole text. */
  diff: string | null;
  diffContent: string | null;
  /** It was too large to come whole. */
  diffTruncated: boolean;
  diffLoading: boolean;
  /** False while nothing is known of the files. */
  verified: boolean;
  error: string | null;
  syncAction: SyncAction;
  syncDropdownActions: readonly SyncCommand[];
  bodyMode: "changes" | "conflicts";
  conflictFiles: readonly Required<ChangedFile>[];
  allConflictsResolved: boolean;
  gitCheckedAt?: number;
  /** Those that match the filter. */
  branches: readonly GitBranch[];
  branchFilter: string;
  branchesLoading: boolean;
  branchSwitching: string | null;
  branchError: string | null;
  branchSelectedIdx: number;
  history: readonly GitCommit[];
  historyLoading: boolean;
  historyError: string | null;
  selectedHistorySha: string | null;
};

export type CommitDialogAction =
  | { type: "close" | "load-branches" | "load-history" }
  | { type: SyncMode | "abort-merge" | "commit-merge" | "commit" }
  | { type: "stage-all" | "unstage-all" }
  | { type: "set-branch-filter" | "set-message"; value: string }
  | { type: "hover-branch"; index: number }
  | { type: "switch-branch"; branchName: string }
  | { type: "select-history"; sha: string }
  | { type: "toggle-file" | "select-file"; path: string };

export type BranchPickerProps = {
  repoName: string;
  filter: string;
  /** Those that match the filter. */
  branches: readonly GitBranch[];
  loading: boolean;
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
