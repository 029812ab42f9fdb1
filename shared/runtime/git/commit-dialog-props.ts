import type { GitBranch } from "./branch-picker-state.ts";
import type { ChangedFile } from "./changed-files.ts";

export interface GitCommit {
  sha: string;
  shortSha: string;
  author: string;
  /** In milliseconds. */
  timestamp: number;
  subject: string;
}

export interface GitDiff {
  diff: string;
  /** The file as it is now, with line feeds only. Empty for what is no text. */
  content: string;
  /** The computer has cut one of them. */
  truncated: boolean;
}

export type SyncMode = "pull" | "push" | "fetch";

export interface SyncAction {
  mode: SyncMode;
  icon: SyncMode;
  displayLabel: string;
  ahead: number;
  behind: number;
  busy: boolean;
  disabled: boolean;
}

export interface SyncDropdownAction {
  type: "fetch" | "abort-merge";
  label: string;
  disabled: boolean;
}

export interface StagedFile extends ChangedFile {
  staged: boolean;
}

/** All that the commit dialog shows, as plain data: its panel reaches no store. */
export interface CommitDialogProps {
  /** An entry stays the same object until something in it changes. */
  files: readonly StagedFile[];
  branch: string;
  syncAction: SyncAction;
  syncDropdownActions: readonly SyncDropdownAction[];
  bodyMode: "changes" | "conflicts";
  conflictFiles: readonly ChangedFile[];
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
  message: string;
  committing: boolean;
  selectedFile: string | null;
  verified: boolean;
  error: string | null;
  diff: string | null;
  diffContent: string | null;
  diffTruncated: boolean;
  diffLoading: boolean;
}
