import { t } from "@lingui/core/macro";
import {
  action,
  autorun,
  compareStructural,
  observable,
  observableRef,
  reaction,
  runInAction,
} from "mobx";
import type { SqlRow } from "../../sync/engine.ts";
import { failureText } from "../api/failure-text.ts";
import { GitApi } from "../api/git-api.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { Disposers } from "../disposers.ts";
import { BranchPickerState } from "./branch-picker-state.ts";
import { CommitDialogState } from "./commit-dialog-state.ts";
import { GitClient } from "./git-client.ts";
import { pullFirstText, pushFailureText } from "./git-failures.ts";
import { RemoteChecks } from "./remote-checks.ts";
import { RepositoryReader } from "./repository-reader.ts";

/** Other programs solve the conflicts, and tell nobody. */
const CONFLICT_CHECK_MS = 2000;

/**
 * Works with the repositories of the drive. The service changes them, one change after another, and writes into
 * their rows how they stand. So nothing is written here, and a change that fails leaves nothing to take back.
 */
export class GitStore {
  /** The repository whose commit dialog is open. */
  @observable accessor commitModalItemId: string | null = null;
  @observableRef accessor pushFailure: { title: string; message: string } | null = null;
  readonly client: GitClient;
  readonly commit: CommitDialogState;
  readonly branches = new BranchPickerState();

  /** How many changes of each repository are under way. */
  private readonly gitOps = observable.map<string, number>();
  private readonly reader: RepositoryReader;
  private readonly remoteChecks: RemoteChecks;
  private conflictTimer: ReturnType<typeof setInterval> | undefined;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly api: GitApi = new GitApi(runtime.api.rpc),
  ) {
    this.client = new GitClient(runtime);
    this.commit = new CommitDialogState(runtime, this);
    this.reader = new RepositoryReader(this.commit, this.client);
    this.remoteChecks = new RemoteChecks(runtime, api, (itemId) => this.isGitOp(itemId));
    this.disposers.add(
      reaction(
        () => [runtime.session.user?.id, runtime.space.currentSpaceId].join(),
        () => this.leave(),
      ),
      reaction(
        () => this.commit.recorded,
        () => this.commit.dropAnswer(),
      ),
      reaction(
        () => this.commitModalItemId && this.commit.shownFiles,
        () => this.selectAnyFile(),
      ),
      reaction(
        () => (this.commitModalItemId ? this.commit.recordedState : null),
        (now, before) => before && this.followOthers(now !== null),
        { equals: compareStructural },
      ),
      autorun(() => this.watchConflicts()),
      () => clearInterval(this.conflictTimer),
      () => this.remoteChecks.close(),
      () => this.leave(),
    );
  }

  close() {
    this.disposers.dispose();
  }

  isGitOp(itemId: string): boolean {
    return this.gitOps.has(itemId);
  }

  /** Shows at once what is known of the repository, and reads it anew. */
  @action openCommitModal(itemId: string) {
    this.commit.reset(itemId);
    this.commitModalItemId = itemId;
    void this.check(itemId);
    void this.reader.loadFiles();
  }

  /** Also closes the branch picker. */
  @action closeCommitModal() {
    this.commitModalItemId = null;
    this.branches.close();
  }

  /** In the commit dialog. */
  selectFile(path: string) {
    void this.reader.selectFile(path);
  }

  /** In the commit dialog. */
  loadHistory() {
    void this.reader.loadHistory();
  }

  /** Asks the remote what is new there. */
  fetch(itemId: string): Promise<void> {
    return this.change(itemId, t`Failed to fetch git status`, (spaceId) =>
      this.api.gitStatus(spaceId, itemId, { fetch: true }),
    );
  }

  pull(itemId: string): Promise<void> {
    return this.change(itemId, t`Failed to pull`, async (spaceId) => {
      const { conflicts } = await this.api.gitPull(spaceId, itemId);
      if (conflicts) this.commit.takeStatus(itemId, conflicts);
    });
  }

  async push(itemId: string): Promise<void> {
    const fail = action((message: string) => {
      this.pushFailure = { title: t`Failed to push`, message };
    });
    if (Number(this.rowOf(itemId)?.commits_behind) > 0) return fail(pullFirstText());
    await this.change(
      itemId,
      (reason) => fail(pushFailureText(reason)),
      (spaceId) => this.api.gitPush(spaceId, itemId),
    );
  }

  @action clearPushFailure() {
    this.pushFailure = null;
  }

  /** Commits what is ticked in the commit dialog. */
  async commitFromModal(): Promise<void> {
    const { checked, itemId, message } = this.commit;
    if (!itemId || !message.trim() || checked.size === 0) return;
    const files = [...checked];
    await this.changeByCommit(itemId, async (spaceId) => {
      await this.api.gitCommit(spaceId, itemId, message.trim(), files);
      this.commit.onCommitted(itemId, message, files);
    });
  }

  async commitMerge(): Promise<void> {
    const { allConflictsResolved, itemId } = this.commit;
    if (!itemId || !allConflictsResolved) return;
    await this.changeByCommit(itemId, async (spaceId) => {
      await this.api.gitCommitMerge(spaceId, itemId);
      this.commit.takeStatus(itemId, []);
    });
  }

  abortMerge(itemId: string): Promise<void> {
    return this.change(itemId, t`Failed to abort merge`, async (spaceId) => {
      await this.api.gitAbortMerge(spaceId, itemId);
      this.commit.takeStatus(itemId, []);
    });
  }

  /** Opens the branch picker, unless the commit dialog is open, which has a list of its own. */
  async loadBranches(itemId: string): Promise<void> {
    const { branches } = this;
    branches.open(itemId);
    const set = (change: () => void) => branches.itemId === itemId && runInAction(change);
    set(() => {
      branches.error = null;
      branches.loading = branches.branches.length === 0;
    });
    try {
      const listed = await this.client.listBranches(itemId);
      set(() => (branches.branches = listed));
    } catch {
      set(() => (branches.error = t`Failed to load branches`));
    }
    set(() => (branches.loading = false));
  }

  /** Asks first when there are uncommitted changes. */
  @action async switchBranch(itemId: string, branch: string): Promise<void> {
    const row = this.rowOf(itemId);
    if (this.branches.switching) return;
    if (row?.branch === branch) this.branches.close();
    else if (Number(row?.uncommitted_count) > 0) this.branches.switchConfirm = { itemId, branch };
    else await this.performSwitch(itemId, branch);
  }

  async confirmBranchSwitch(): Promise<void> {
    const { switchConfirm } = this.branches;
    this.cancelBranchSwitch();
    if (switchConfirm) await this.performSwitch(switchConfirm.itemId, switchConfirm.branch);
  }

  @action cancelBranchSwitch() {
    this.branches.switchConfirm = null;
  }

  private async performSwitch(itemId: string, branch: string): Promise<void> {
    const { drive } = this.runtime;
    const { branches } = this;
    runInAction(() => {
      branches.switching = branch;
      branches.error = null;
    });
    // Whoever has closed the list, or opened that of another repository, still learns of a failure.
    const isShown = () => branches.itemId === itemId;
    const fail = action((reason: string) => {
      const text = /overwritten|local changes/i.test(reason)
        ? t`Commit or discard your changes before switching branches`
        : t`Failed to switch branch`;
      if (!isShown()) return void this.runtime.toast.error(text);
      branches.switching = null;
      branches.error = text;
    });
    await this.change(itemId, fail, async (spaceId) => {
      await this.api.gitSwitchBranch(spaceId, itemId, branch);
      if (isShown()) branches.close();
      drive.tree?.collapseDirectories(itemId);
      await drive.cache.fs.invalidateContainer(itemId);
    });
  }

  /** A failure is told by the commit dialog, as long as it shows this repository. */
  private async changeByCommit(
    itemId: string,
    work: (spaceId: string) => Promise<void>,
  ): Promise<void> {
    const { commit } = this;
    if (commit.committing) return;
    const fail = action((reason: string) => {
      if (this.commitModalItemId === itemId) commit.error = reason;
      else this.toastFailure(t`Failed to commit`, reason);
    });
    runInAction(() => {
      commit.error = null;
      commit.committingIds.add(itemId);
    });
    await this.change(itemId, fail, work);
    runInAction(() => commit.committingIds.delete(itemId));
  }

  /**
   * Never fails.
   *
   * @param onFailure a text for a toast, or who else tells the user.
   */
  private async change(
    itemId: string,
    onFailure: string | ((reason: string) => void),
    work: (spaceId: string) => Promise<unknown>,
  ): Promise<void> {
    const { currentSpaceId } = this.runtime.space;
    if (!currentSpaceId) return;
    const count = action((by: number) => {
      const rest = (this.gitOps.get(itemId) ?? 0) + by;
      if (rest > 0) this.gitOps.set(itemId, rest);
      else this.gitOps.delete(itemId);
    });
    count(1);
    try {
      await work(currentSpaceId);
    } catch (error) {
      const reason = failureText(error);
      if (typeof onFailure === "string") this.toastFailure(onFailure, reason);
      else onFailure(reason);
    }
    await this.client.distrust(itemId).catch(() => {});
    count(-1);
    if (this.commitModalItemId === itemId) void this.reader.refresh();
  }

  private toastFailure(message: string, reason: string) {
    this.runtime.toast.custom({ message, description: reason, type: "error", duration: 8000 });
  }

  /** Has the service look at the files, and answers whether it has found something new. */
  private async check(itemId: string): Promise<boolean> {
    const { space } = this.runtime;
    if (!space.currentSpaceId) return false;
    const status = await this.api.gitStatus(space.currentSpaceId, itemId).catch(() => null);
    return status !== null && this.commit.takeStatus(itemId, status.files);
  }

  /** The session or the space. */
  @action private leave() {
    this.closeCommitModal();
    this.clearPushFailure();
    this.commit.leave();
  }

  private watchConflicts() {
    clearInterval(this.conflictTimer);
    const itemId = this.commitModalItemId;
    if (!itemId || !this.commit.hasMergeConflicts) return;
    this.conflictTimer = setInterval(async () => {
      if (await this.check(itemId)) void this.reader.refresh();
    }, CONFLICT_CHECK_MS);
  }

  /** For the commit dialog: they may also have disconnected its repository. */
  private followOthers(isThere: boolean) {
    if (!this.commitModalItemId) return;
    if (isThere) void this.reader.refresh();
    else this.closeCommitModal();
  }

  private selectAnyFile() {
    const { selectedFile, shownFiles } = this.commit;
    if (!this.commitModalItemId || shownFiles.some(({ path }) => path === selectedFile)) return;
    void this.reader.selectFile(shownFiles[0]?.path ?? null);
  }

  private rowOf(itemId: string): SqlRow | undefined {
    return this.runtime.drive.data.activeRawRows.find(({ id }) => id === itemId);
  }
}
