import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import { failureText } from "../../ground/api/failure-text.ts";
import type { Solution } from "../../ground/api/git-api.ts";
import type { CommitDialogState } from "./commit-dialog-state.ts";
import { type ConflictVersions, versionsOf } from "./conflict-versions.ts";
import type { GitClient } from "./git-client.ts";

/** While files are chosen faster than this, as by a key that is held down, only the last one is read. */
const hurryMs = 150;

/**
 * Brings into the commit dialog what its repository holds. What was read before shows at once, and is read
 * anew in any case. Nothing here fails: the dialog tells.
 */
export class RepositoryReader {
  private readonly lastRuns = { files: 0, diff: 0, history: 0 };
  private chosenAt = 0;

  constructor(
    private readonly commit: CommitDialogState,
    private readonly client: GitClient,
    private readonly versions: ConflictVersions,
  ) {}

  /** All that the dialog shows of the repository may have changed. */
  async refresh(): Promise<void> {
    const hasHistory = this.commit.history.length > 0;
    await Promise.all([this.loadFiles(), this.loadDiff(), hasHistory && this.loadHistory()]);
  }

  async loadFiles(): Promise<void> {
    const { client, commit } = this;
    const { itemId } = commit;
    if (!itemId) return;
    const set = this.startRun("files");
    try {
      const isKnown = commit.files !== null || commit.rowFiles.length > 0;
      const last = isKnown ? null : await client.lastFiles(itemId).catch(() => null);
      // Of none, only git itself can tell.
      if (last?.length) set(() => (commit.files = last));
      const files = await client.listFiles(itemId, { force: true });
      set(() => {
        commit.filesError = null;
        commit.files = files;
      });
    } catch (error) {
      set(() => (commit.filesError = failureText(error) || t`Failed to load files`));
    }
  }

  /** Of a conflict also one side, or the file as it stands. */
  async selectFile(path: string | null, version?: Solution): Promise<void> {
    const { commit } = this;
    const isHurried = Date.now() - this.chosenAt < hurryMs;
    this.chosenAt = Date.now();
    runInAction(() => {
      commit.selectedFile = path;
      const file = commit.shownFiles.find((one) => one.path === path);
      commit.shownVersion = version ?? file?.chosenSide ?? versionsOf(file)[0] ?? "file";
      commit.diffResult = null;
      commit.diffError = null;
      commit.diffLoading = path !== null;
    });
    await this.loadDiff(isHurried ? hurryMs : 0);
  }

  async loadHistory(): Promise<void> {
    const { client, commit } = this;
    const { itemId } = commit;
    if (!itemId) return;
    const set = this.startRun("history");
    set(() => {
      commit.historyLoading = commit.history.length === 0;
      commit.historyError = null;
    });
    try {
      const history = await client.history(itemId);
      set(() => {
        commit.history = history;
        const isKept = history.some(({ sha }) => sha === commit.selectedHistorySha);
        if (!isKept) commit.selectedHistorySha = history[0]?.sha ?? null;
      });
    } catch (error) {
      const message = failureText(error) || t`Failed to load history`;
      set(() => (commit.historyError = commit.history.length === 0 ? message : null));
    }
    set(() => (commit.historyLoading = false));
  }

  private async loadDiff(delayMs = 0): Promise<void> {
    const { client, commit } = this;
    const { itemId, selectedFile: path, shownVersion: version } = commit;
    const set = this.startRun("diff");
    if (!itemId || !path) return;
    // A side stays as it is, whatever is done to the file.
    if (version !== "file" && commit.diffResult) return;
    const readLast = () => client.lastDiff(itemId, path).catch(() => null);
    // What was read of a conflict is mostly from before the merge, and shows no markers.
    const isConflict = commit.conflictFiles.some((one) => one.path === path);
    const last = commit.diffResult ?? (isConflict ? null : await readLast());
    if (last) {
      set(() => {
        commit.diffResult = last;
        commit.diffLoading = false;
      });
    }
    if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
    const file = commit.shownFiles.find((one) => one.path === path);
    if (!file || !set()) return;
    try {
      const diff =
        version === "file"
          ? await client.diff(itemId, file, { force: true })
          : await this.versions.read(itemId, path, version);
      set(() => {
        commit.diffError = null;
        commit.diffResult = diff;
      });
    } catch {
      set(() => (commit.diffError = t`Failed to load diff`));
    }
    set(() => (commit.diffLoading = false));
  }

  /**
   * The answer changes the state, and answers whether it may: not when a later run has started, or the dialog
   * is that of another repository.
   */
  private startRun(kind: keyof typeof this.lastRuns): (change?: () => void) => boolean {
    const { itemId } = this.commit;
    const run = ++this.lastRuns[kind];
    return (change) => {
      const isLast = run === this.lastRuns[kind] && itemId === this.commit.itemId;
      if (isLast && change) runInAction(change);
      return isLast;
    };
  }
}
