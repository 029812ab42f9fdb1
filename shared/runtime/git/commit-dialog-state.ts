import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import type { SqlRow } from "../../sync/engine.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { narrowed } from "../narrowed.ts";
import { type ChangedFile, isConflicted, recordedFiles } from "./changed-files.ts";
import type {
  CommitDialogProps,
  GitCommit,
  GitDiff,
  StagedFile,
  SyncAction,
  SyncDropdownAction,
  SyncMode,
} from "./commit-dialog-props.ts";
import type { GitStore } from "./git-store.ts";

/** The conflicts that a pull has answered. */
interface MergeState {
  itemId: string;
  files: readonly ChangedFile[];
  /** The last check that the row told of then. What a later one has found is newer. */
  checkedAt: number | null;
}

/** What the commit dialog shows of one repository, and what the user has set there. */
export class CommitDialogState {
  /** The repository's item in the drive. It stays when the dialog closes. */
  @observable accessor itemId: string | null = null;
  /** As the computer has listed them; null before. */
  @observableRef accessor files: readonly ChangedFile[] | null = null;
  @observable accessor message = "";
  @observable accessor committing = false;
  @observable accessor error: string | null = null;
  @observable accessor selectedFile: string | null = null;
  @observableRef accessor diffResult: GitDiff | null = null;
  @observable accessor diffLoading = false;
  /** The newest first. */
  @observableRef accessor history: readonly GitCommit[] = [];
  @observable accessor historyLoading = false;
  @observable accessor historyError: string | null = null;
  @observable accessor selectedHistorySha: string | null = null;
  @observableRef accessor mergeState: MergeState | null = null;

  /** A file that comes later is part of the commit, like all that the user has not left out. */
  private readonly leftOut = observable.set<string>();
  private readonly stagedRecords = new WeakMap<ChangedFile, Record<"in" | "out", StagedFile>>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly git: GitStore,
  ) {}

  /** For the dialog that opens. A message stays with its repository until it is committed, and with it what is left out. */
  @action reset(itemId: string) {
    const isSame = itemId === this.itemId;
    this.itemId = itemId;
    this.files = null;
    this.message = this.messages.get(itemId)?.message ?? "";
    this.committing = false;
    this.error = null;
    this.selectedFile = null;
    this.diffResult = null;
    this.diffLoading = false;
    this.historyLoading = false;
    this.historyError = null;
    if (!isSame || !this.message) this.leftOut.clear();
    if (isSame) return;
    this.history = [];
    this.selectedHistorySha = null;
  }

  @action setMessage(message: string) {
    this.message = message;
    if (!this.itemId) return;
    if (message) this.messages.put(this.itemId, { message });
    else this.messages.remove(this.itemId);
  }

  @action toggleFile(path: string) {
    if (!this.leftOut.delete(path)) this.leftOut.add(path);
  }

  @action toggleAll() {
    const isAllIn = this.checked.size === this.effectiveFiles.length;
    this.leftOut.replace(isAllIn ? this.effectiveFiles.map(({ path }) => path) : []);
  }

  @action setSelectedHistorySha(sha: string | null) {
    this.selectedHistorySha = sha;
  }

  @computed get row(): SqlRow | null {
    const { activeRawRows } = this.runtime.drive.data;
    return activeRawRows.find(({ id }) => id === this.itemId) ?? null;
  }

  @computed get checkedAt(): number | null {
    return Number(this.row?.git_checked_at) || null;
  }

  @computed get rowFiles(): readonly ChangedFile[] {
    return recordedFiles(narrowed(() => this.row?.uncommitted_files));
  }

  /** What the last check has found fills the wait for the list. */
  @computed get effectiveFiles(): readonly ChangedFile[] {
    return this.files ?? this.rowFiles;
  }

  /** There is a list to show, and not just none yet. */
  get verified(): boolean {
    return this.files !== null || this.rowFiles.length > 0;
  }

  /** The paths that the commit would have. */
  @computed get checked(): ReadonlySet<string> {
    const paths = this.effectiveFiles.map(({ path }) => path);
    return new Set(paths.filter((path) => !this.leftOut.has(path)));
  }

  @computed get stagedFiles(): readonly StagedFile[] {
    return this.effectiveFiles.map((file) => {
      const records = this.stagedRecords.get(file) ?? {
        in: { ...file, staged: true },
        out: { ...file, staged: false },
      };
      this.stagedRecords.set(file, records);
      return records[this.leftOut.has(file.path) ? "out" : "in"];
    });
  }

  /** Those of the last check, for someone may have solved them since the pull. */
  @computed get conflictFiles(): readonly ChangedFile[] {
    const { checkedAt, itemId, mergeState } = this;
    const isNews = mergeState?.itemId === itemId && mergeState?.checkedAt === checkedAt;
    const files = (isNews && mergeState?.files) || this.rowFiles;
    return files
      .filter(isConflicted)
      .map((file) => ({ ...file, conflictMarkerCount: file.conflictMarkerCount ?? 0 }));
  }

  get hasMergeConflicts(): boolean {
    return this.conflictFiles.length > 0;
  }

  get allConflictsResolved(): boolean {
    return this.hasMergeConflicts && this.conflictFiles.every((file) => !file.conflictMarkerCount);
  }

  get gitBusy(): boolean {
    return this.itemId !== null && this.git.isGitOp(this.itemId);
  }

  @computed get syncAction(): SyncAction {
    void this.runtime.locale.currentLocale;
    const ahead = Number(this.row?.commits_ahead) || 0;
    const behind = Number(this.row?.commits_behind) || 0;
    const mode = syncModeOf(ahead, behind);
    const { gitBusy } = this;
    const displayLabel = gitBusy ? busySyncLabel(mode) : syncLabel(mode);
    return { mode, icon: mode, displayLabel, ahead, behind, busy: gitBusy, disabled: gitBusy };
  }

  @computed get syncDropdownActions(): readonly SyncDropdownAction[] {
    void this.runtime.locale.currentLocale;
    const disabled = this.gitBusy;
    return this.hasMergeConflicts
      ? [{ type: "abort-merge", label: t`Abort merge`, disabled }]
      : [{ type: "fetch", label: t`Fetch`, disabled }];
  }

  /** For the panel. */
  @computed get overlayProps(): CommitDialogProps {
    const { branches } = this.git;
    return {
      files: this.stagedFiles,
      branch: String(this.row?.branch ?? ""),
      syncAction: this.syncAction,
      syncDropdownActions: this.syncDropdownActions,
      bodyMode: this.hasMergeConflicts ? "conflicts" : "changes",
      conflictFiles: this.conflictFiles,
      allConflictsResolved: this.allConflictsResolved,
      gitCheckedAt: this.checkedAt ?? undefined,
      branches: branches.shownBranches,
      branchFilter: branches.filter,
      branchesLoading: branches.loading,
      branchSwitching: branches.switching,
      branchError: branches.error,
      branchSelectedIdx: branches.selectedIdx,
      history: this.history,
      historyLoading: this.historyLoading,
      historyError: this.historyError,
      selectedHistorySha: this.selectedHistorySha,
      message: this.message,
      committing: this.committing,
      selectedFile: this.selectedFile,
      verified: this.verified,
      error: this.error,
      diff: this.diffResult?.diff ?? null,
      diffContent: this.diffResult?.content ?? null,
      diffTruncated: this.diffResult?.truncated ?? false,
      diffLoading: this.diffLoading,
    };
  }

  private get messages() {
    const { session, unsent } = this.runtime;
    return unsent.entriesOf<{ message: string }>(`${session.user?.id}`, "commits");
  }
}

function syncModeOf(ahead: number, behind: number): SyncMode {
  if (behind > 0) return "pull";
  return ahead > 0 ? "push" : "fetch";
}

function syncLabel(mode: SyncMode): string {
  return { pull: t`Pull`, push: t`Push`, fetch: t`Fetch` }[mode];
}

function busySyncLabel(mode: SyncMode): string {
  return { pull: t`Pulling`, push: t`Pushing`, fetch: t`Fetching` }[mode];
}
