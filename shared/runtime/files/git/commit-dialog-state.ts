import { t } from "@lingui/core/macro";
import {
  action,
  compareStructural,
  computed,
  observable,
  observableRef,
  observableStruct,
} from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import {
  type ChangedFile,
  type GitOperation,
  isConflicted,
  recordedFiles,
} from "../../../types/changed-files.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { GitStatus, Solution } from "../../ground/api/git-api.ts";
import { KeptText } from "../../ground/unsent/kept-text.ts";
import type {
  ChangeOutcome,
  CommitDialogProps,
  GitCommit,
  GitDiff,
  StagedFile,
  SyncAction,
  SyncDropdownAction,
  SyncMode,
} from "./commit-dialog-props.ts";
import { versionsOf } from "./conflict-versions.ts";
import type { GitStore } from "./git-store.ts";

type MergeStatus = Pick<GitStatus, "files" | "operation">;

/** What the commit dialog shows of one repository, and what the user has set there. */
export class CommitDialogState {
  /** The repository's item in the drive. It stays when the dialog closes. */
  @observable accessor itemId: string | null = null;
  /** As the computer has listed them; null before. */
  @observableStruct accessor files: readonly ChangedFile[] | null = null;
  @observableRef accessor outcome: ChangeOutcome | null = null;
  /** Why the last change has failed, in the words of git. */
  @observable accessor error: string | null = null;
  /** Why the files could not be listed. */
  @observable accessor filesError: string | null = null;
  @observable accessor selectedFile: string | null = null;
  @observable accessor shownVersion: Solution = "file";
  @observableStruct accessor diffResult: GitDiff | null = null;
  @observable accessor diffLoading = false;
  @observable accessor diffError: string | null = null;
  /** The newest first. */
  @observableRef accessor history: readonly GitCommit[] = [];
  @observable accessor historyLoading = false;
  @observable accessor historyError: string | null = null;
  @observable accessor selectedHistorySha: string | null = null;

  /** Repositories with a commit under way. */
  readonly committingIds = observable.set<string>();
  /** What the service has answered, until the repository's row tells it too. */
  @observableRef private accessor answer: MergeStatus | null = null;
  private readonly draft: KeptText;
  /** A file that comes later is part of the commit, until the user has left out all. */
  @observable private accessor takesNewFiles = true;
  /** Those for which the user has decided otherwise. */
  private readonly exceptions = observable.set<string>();
  private readonly stagedRecords = new WeakMap<ChangedFile, Record<"in" | "out", StagedFile>>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly git: GitStore,
  ) {
    this.draft = new KeptText(runtime, "commits");
  }

  /** For the dialog that opens. A message stays with its repository until it is committed. */
  @action reset(itemId: string) {
    const isSame = itemId === this.itemId;
    this.itemId = itemId;
    this.files = null;
    this.answer = null;
    this.draft.open(itemId);
    this.outcome = null;
    this.error = null;
    this.filesError = null;
    this.selectedFile = null;
    this.diffResult = null;
    this.diffLoading = false;
    this.diffError = null;
    this.historyLoading = false;
    this.historyError = null;
    // What is left out stays so: a list can be too long to see that all is ticked again.
    if (isSame) return;
    this.takeFiles(true);
    this.history = [];
    this.selectedHistorySha = null;
  }

  /** The next user or space begins anew, also in the same repository. */
  @action leave() {
    this.itemId = null;
    this.draft.close();
  }

  setMessage(message: string) {
    this.draft.set(message);
  }

  @action toggleFile(path: string) {
    if (!this.exceptions.delete(path)) this.exceptions.add(path);
    if (this.checked.size === 0) this.takeFiles(false);
  }

  @action toggleAll() {
    this.takeFiles(this.checked.size < this.effectiveFiles.length);
  }

  /** The new list comes later. */
  @action onCommitted(itemId: string, message: string, paths: readonly string[]) {
    this.draft.onSent(itemId, message);
    if (itemId !== this.itemId) return;
    const committed = new Set(paths);
    for (const path of paths) this.exceptions.delete(path);
    this.files = this.effectiveFiles.filter(({ path }) => !committed.has(path));
  }

  /** Answers whether the files, or what is under way, have changed since the last check. */
  @action takeStatus(itemId: string, { files, operation }: MergeStatus): boolean {
    const known: MergeStatus = { files: [...this.rowFiles], operation: this.operation };
    if (itemId !== this.itemId || compareStructural({ files, operation }, known)) return false;
    this.answer = { files, operation };
    return true;
  }

  @action dropOutcome(itemId: string) {
    if (itemId !== this.itemId) return;
    this.outcome = null;
    this.error = null;
  }

  /** The row has something newer. */
  @action dropAnswer() {
    this.answer = null;
  }

  /** What was listed during a merge is no longer true after it. */
  @action dropMergedFiles() {
    if (this.files) this.files = this.rowFiles;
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

  /** Changes when anybody commits, switches or changes other files; null without the repository. */
  get recordedState(): readonly unknown[] | null {
    const { row } = this;
    return row && [row.branch, row.commit_hash, row.git_operation, this.recorded];
  }

  /** What the last check has found. */
  @computed get rowFiles(): readonly ChangedFile[] {
    return this.answer?.files ?? recordedFiles(this.recorded);
  }

  /** The last check fills the wait for the list, but for that of a huge repository: its row has only a part. */
  @computed get effectiveFiles(): readonly ChangedFile[] {
    const { answer, files, row, rowFiles } = this;
    const isPart = !answer && rowFiles.length < Number(row?.uncommitted_count);
    return files ?? (isPart ? [] : rowFiles);
  }

  /** There is a list to show, and not just none yet. */
  get verified(): boolean {
    return this.files !== null || this.shownFiles.length > 0;
  }

  /** The paths that the commit would have. */
  @computed get checked(): ReadonlySet<string> {
    const paths = this.effectiveFiles.map(({ path }) => path);
    return new Set(paths.filter((path) => this.takes(path)));
  }

  @computed get stagedFiles(): readonly StagedFile[] {
    return this.effectiveFiles.map((file) => {
      const records = this.stagedRecords.get(file) ?? {
        in: { ...file, staged: true },
        out: { ...file, staged: false },
      };
      this.stagedRecords.set(file, records);
      return records[this.takes(file.path) ? "in" : "out"];
    });
  }

  /** Of the last check, for anyone may have solved them since the pull. */
  @computed get conflictFiles(): readonly ChangedFile[] {
    return this.rowFiles
      .filter(isConflicted)
      .map((file) => ({ ...file, conflictMarkerCount: file.conflictMarkerCount ?? 0 }));
  }

  @computed get mergedFiles(): readonly ChangedFile[] {
    return this.rowFiles.filter((file) => file.isMerged && !isConflicted(file));
  }

  /** In the tabs of this window. */
  @computed get unsavedFiles(): readonly string[] {
    const tabs = this.runtime.panes.tabStores.flatMap((store) => store.tabsOfType("file"));
    const unsaved = tabs.filter(
      ({ content }) => content.containerId === this.itemId && content.hasUnsavedText,
    );
    return [...new Set(unsaved.map(({ content }) => content.filePath))];
  }

  /** The files that the dialog lists. */
  get shownFiles(): readonly ChangedFile[] {
    return this.isMerging ? [...this.conflictFiles, ...this.mergedFiles] : this.effectiveFiles;
  }

  get operation(): GitOperation | null {
    if (this.answer) return this.answer.operation;
    return (this.row?.git_operation as GitOperation | undefined) ?? null;
  }

  /** A merge waits for its commit, also when nothing is left to solve. */
  get isMerging(): boolean {
    return this.operation === "merge" || this.conflictFiles.length > 0;
  }

  get allConflictsResolved(): boolean {
    return this.isMerging && this.conflictFiles.every((file) => !file.conflictMarkerCount);
  }

  get message(): string {
    return this.draft.text;
  }

  get committing(): boolean {
    return this.itemId !== null && this.committingIds.has(this.itemId);
  }

  get gitBusy(): boolean {
    return this.itemId !== null && this.git.isGitOp(this.itemId);
  }

  @computed get syncAction(): SyncAction {
    const ahead = Number(this.row?.commits_ahead) || 0;
    const behind = Number(this.row?.commits_behind) || 0;
    // Git pulls nothing before that has ended.
    const mode = this.operation || this.isMerging ? "fetch" : syncModeOf(ahead, behind);
    const running = this.git.changes.syncing.get(this.itemId ?? "");
    const displayLabel = running ? busySyncLabel(running) : syncLabel(mode);
    const { gitBusy } = this;
    return { mode, icon: mode, displayLabel, ahead, behind, busy: gitBusy, disabled: gitBusy };
  }

  @computed get syncDropdownActions(): readonly SyncDropdownAction[] {
    const disabled = this.gitBusy;
    return this.operation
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
      operation: this.operation,
      bodyMode: this.isMerging ? "conflicts" : "changes",
      conflictFiles: this.conflictFiles,
      mergedFiles: this.mergedFiles,
      unsavedFiles: this.unsavedFiles,
      allConflictsResolved: this.allConflictsResolved,
      versions: versionsOf(this.conflictFiles.find(({ path }) => path === this.selectedFile)),
      shownVersion: this.shownVersion,
      gitCheckedAt: this.checkedAt ?? undefined,
      isLoginRefused: this.itemId !== null && this.git.remoteChecks.isRefused(this.itemId),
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
      error: this.error ?? this.filesError ?? this.diffError,
      outcome: this.outcome,
      diff: this.diffResult?.diff ?? null,
      diffContent: this.diffResult?.content ?? null,
      diffPicture: this.diffResult?.picture ?? null,
      diffNote: this.diffResult?.note ?? null,
      diffTruncated: this.diffResult?.truncated ?? false,
      diffLoading: this.diffLoading,
    };
  }

  @computed get recorded(): unknown {
    return this.row?.uncommitted_files;
  }

  private takes(path: string): boolean {
    return this.takesNewFiles !== this.exceptions.has(path);
  }

  /** All that there are, and all that come. */
  private takeFiles(isWanted: boolean) {
    this.takesNewFiles = isWanted;
    this.exceptions.clear();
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
