import type { ChangedFile, GitOperation } from "../../../types/changed-files.ts";
import type { Solution } from "../../ground/api/git-api.ts";
import type { GitBranch } from "./branch-picker-state.ts";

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
  /** The address of a picture, which stands in place of the text. */
  picture?: string;
  /** Stands in place of the text. */
  note?: string;
}

/** What came of the last change of the repository. */
export interface ChangeOutcome {
  text: string;
  hasFailed: boolean;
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
  operation: GitOperation | null;
  bodyMode: "changes" | "conflicts";
  conflictFiles: readonly ChangedFile[];
  /** Files that the merge has changed without a conflict. */
  mergedFiles: readonly ChangedFile[];
  /** What has been typed into these is in no file yet, and so in no commit. */
  unsavedFiles: readonly string[];
  allConflictsResolved: boolean;
  /** Of the selected conflict: what can be looked at, the file as it stands or one side. */
  versions: readonly Solution[];
  shownVersion: Solution;
  gitCheckedAt?: number;
  /** By the remote, since then. */
  isLoginRefused?: boolean;
  /** The branches that match the filter. */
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
  outcome: ChangeOutcome | null;
  diff: string | null;
  diffContent: string | null;
  diffPicture: string | null;
  diffNote: string | null;
  diffTruncated: boolean;
  diffLoading: boolean;
}
