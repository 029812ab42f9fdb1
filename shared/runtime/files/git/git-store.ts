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
import type { SqlRow } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { GitApi, type Solution } from "../../ground/api/git-api.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { BranchPickerState } from "./branch-picker-state.ts";
import { BranchSwitches } from "./branch-switches.ts";
import { CommitDialogState } from "./commit-dialog-state.ts";
import { ConflictVersions, versionsOf } from "./conflict-versions.ts";
import { GitClient } from "./git-client.ts";
import { pullFailureText, pullFirstText, pushFailureText } from "./git-failures.ts";
import { Merges } from "./merges.ts";
import { RemoteChecks } from "./remote-checks.ts";
import { RepositoryChanges } from "./repository-changes.ts";
import { RepositoryReader } from "./repository-reader.ts";
import { conflictsText, distanceText } from "./repository-texts.ts";

/** Other programs change files, solve conflicts or end a merge, and tell nobody. */
const checkMs = 2000;

/**
 * Works with the repositories of the drive. The service changes them, one change after another, and writes into
 * their rows how they stand. So nothing is written here, and a change that fails leaves nothing to take back.
 */
export class GitStore {
  /** The repository whose commit dialog is open. */
  @observable accessor commitModalItemId: string | null = null;
  /** With `itemId` of a repository that has to be pulled first. */
  @observableRef accessor pushFailure: {
    title: string;
    message: string;
    itemId: string | null;
  } | null = null;
  readonly client: GitClient;
  readonly commit: CommitDialogState;
  readonly branches = new BranchPickerState();
  readonly changes: RepositoryChanges;
  readonly switches: BranchSwitches;
  readonly merges: Merges;
  readonly remoteChecks: RemoteChecks;

  private readonly reader: RepositoryReader;
  private checkTimer: ReturnType<typeof setInterval> | undefined;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly api: GitApi = new GitApi(runtime.api.rpc),
  ) {
    this.client = new GitClient(runtime, api);
    this.commit = new CommitDialogState(runtime, this);
    this.changes = new RepositoryChanges(runtime, this);
    this.switches = new BranchSwitches(runtime, api, this);
    this.merges = new Merges(api, this);
    const versions = new ConflictVersions(runtime, api);
    this.reader = new RepositoryReader(this.commit, this.client, versions);
    this.remoteChecks = new RemoteChecks(runtime, api, (itemId) => this.isGitOp(itemId));
    this.disposers.add(
      reaction(
        () => [runtime.session.user?.id, runtime.space.currentSpaceId].join(),
        () => this.leave(),
      ),
      reaction(
        () => [this.commit.recorded, this.commit.row?.git_operation].join(),
        () => this.commit.dropAnswer(),
      ),
      reaction(
        () => this.commit.isMerging,
        (isMerging) => !isMerging && this.commit.dropMergedFiles(),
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
      autorun(() => this.watchFiles()),
      () => clearInterval(this.checkTimer),
      () => this.remoteChecks.close(),
      () => versions.close(),
      () => this.leave(),
    );
  }

  close() {
    this.disposers.dispose();
  }

  isGitOp(itemId: string): boolean {
    return this.changes.isRunning(itemId);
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

  /** Of the selected file, when it has a conflict. */
  showVersion(version: Solution) {
    void this.reader.selectFile(this.commit.selectedFile, version);
  }

  /** In the commit dialog. */
  loadHistory() {
    void this.reader.loadHistory();
  }

  /** Asks the remote what is new there. */
  fetch(itemId: string): Promise<void> {
    return this.changes.sync("fetch", itemId, t`Failed to fetch git status`, async (spaceId) => {
      const status = await this.remoteChecks.ask(spaceId, itemId);
      this.commit.takeStatus(itemId, status);
      const pull = { id: "pull", label: t`Pull`, onClick: () => void this.pull(itemId) };
      const text = distanceText(status.ahead, status.behind) || t`Up to date`;
      this.changes.tell(itemId, text, status.behind > 0 ? pull : undefined);
    });
  }

  pull(itemId: string): Promise<void> {
    const fail = (reason: string) =>
      this.changes.tellFailure(itemId, t`Failed to pull`, pullFailureText(reason));
    return this.changes.sync("pull", itemId, fail, async (spaceId) => {
      const { conflicts, kind } = await this.api.gitPull(spaceId, itemId);
      if (!conflicts) {
        return this.changes.tell(itemId, kind === "up-to-date" ? t`Up to date` : t`Pulled`);
      }
      this.commit.takeStatus(itemId, { files: conflicts, operation: "merge" });
      const open = () => this.openCommitModal(itemId);
      const resolve = { id: "resolve", label: t`Resolve`, primary: true, onClick: open };
      this.changes.tell(itemId, conflictsText(conflicts.length), resolve);
    });
  }

  async push(itemId: string): Promise<void> {
    const fail = action((message: string) => {
      const isBehind = message === pullFirstText();
      this.pushFailure = { title: t`Failed to push`, message, itemId: isBehind ? itemId : null };
    });
    if (Number(this.rowOf(itemId)?.commits_behind) > 0) return fail(pullFirstText());
    await this.changes.sync(
      "push",
      itemId,
      (reason) => fail(pushFailureText(reason)),
      async (spaceId) => {
        await this.api.gitPush(spaceId, itemId);
        this.changes.tell(itemId, t`Pushed`);
      },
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
      const listed = await this.client.listBranches(itemId, { force: true });
      set(() => (branches.branches = listed));
    } catch {
      set(() => (branches.error = t`Failed to load branches`));
    }
    set(() => (branches.loading = false));
  }

  /** One commit of a repository at a time. */
  async changeByCommit(itemId: string, work: (spaceId: string) => Promise<void>): Promise<void> {
    const { committingIds } = this.commit;
    if (committingIds.has(itemId)) return;
    runInAction(() => committingIds.add(itemId));
    await this.changes.run(itemId, t`Failed to commit`, work);
    runInAction(() => committingIds.delete(itemId));
  }

  /** Something in the repository has changed. */
  refresh(itemId: string) {
    if (this.commitModalItemId === itemId) void this.reader.refresh();
  }

  /** Has the service look at the files, and answers whether it has found something new. */
  async check(itemId: string): Promise<boolean> {
    const { space } = this.runtime;
    if (!space.currentSpaceId) return false;
    const status = await this.api.gitStatus(space.currentSpaceId, itemId).catch(() => null);
    return status !== null && this.commit.takeStatus(itemId, status);
  }

  rowOf(itemId: string): SqlRow | undefined {
    return this.runtime.drive.data.activeRawRows.find(({ id }) => id === itemId);
  }

  /** The session or the space. */
  @action private leave() {
    this.closeCommitModal();
    this.clearPushFailure();
    this.commit.leave();
  }

  /** For the commit dialog. */
  private watchFiles() {
    clearInterval(this.checkTimer);
    const itemId = this.commitModalItemId;
    if (!itemId) return;
    // A long commit holds up the answer.
    let isAsking = false;
    this.checkTimer = setInterval(async () => {
      if (isAsking) return;
      isAsking = true;
      if (await this.check(itemId)) void this.reader.refresh();
      isAsking = false;
    }, checkMs);
  }

  /** For the commit dialog: they may also have disconnected its repository. */
  private followOthers(isThere: boolean) {
    if (!this.commitModalItemId) return;
    if (isThere) void this.reader.refresh();
    else this.closeCommitModal();
  }

  private selectAnyFile() {
    const { selectedFile, shownFiles, shownVersion } = this.commit;
    if (!this.commitModalItemId) return;
    const file = shownFiles.find(({ path }) => path === selectedFile);
    // With a merge, a changed file may become a conflict.
    if (file && versionsOf(file).includes(shownVersion)) return;
    void this.reader.selectFile((file ?? shownFiles[0])?.path ?? null);
  }
}
