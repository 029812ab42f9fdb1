import { t } from "@lingui/core/macro";
import { action, observableRef } from "mobx";
import type { GitApi, Solution } from "../../ground/api/git-api.ts";
import type { GitStore } from "./git-store.ts";

/** A solution that waits for the user: markers would stay in the file, or somebody's work on it be replaced. */
interface SolveQuestion {
  itemId: string;
  path: string;
  solution: Solution;
}

/** Ends the merges of repositories, and the conflicts in them. */
export class Merges {
  @observableRef accessor solveConfirm: SolveQuestion | null = null;

  constructor(
    private readonly api: GitApi,
    private readonly git: GitStore,
  ) {}

  /** What is no merge goes on elsewhere, once git knows that its conflicts are solved. */
  async commit(): Promise<void> {
    const { allConflictsResolved, conflictFiles, itemId, operation } = this.git.commit;
    if (!itemId || !allConflictsResolved) return;
    if (operation !== "merge") {
      for (const { path } of conflictFiles) await this.perform(itemId, path, "file", true);
      return;
    }
    await this.git.changeByCommit(itemId, async (spaceId) => {
      await this.api.gitCommitMerge(spaceId, itemId);
      this.takeEnd(itemId);
      this.git.changes.tell(itemId, t`Merged`);
    });
  }

  abort(itemId: string): Promise<void> {
    return this.git.changes.run(itemId, t`Failed to abort merge`, async (spaceId) => {
      const { stash } = await this.api.gitAbortMerge(spaceId, itemId);
      this.takeEnd(itemId);
      if (!stash) return;
      const text = t`Your changes are in the stash "${stash}". You can ask Tovane to bring them back.`;
      this.git.changes.tell(itemId, text);
    });
  }

  /** Ends the conflict in the file that the commit dialog shows. */
  async solve(solution: Solution): Promise<void> {
    const { itemId, selectedFile: path } = this.git.commit;
    if (!itemId || !path) return;
    // What still has markers is seldom meant to keep them.
    if (solution === "file") this.ask({ itemId, path, solution });
    else await this.perform(itemId, path, solution);
  }

  async confirmSolve(): Promise<void> {
    const { solveConfirm } = this;
    this.cancelSolve();
    if (!solveConfirm) return;
    const { itemId, path, solution } = solveConfirm;
    await this.perform(itemId, path, solution, true);
  }

  @action cancelSolve() {
    this.solveConfirm = null;
  }

  private async perform(
    itemId: string,
    path: string,
    solution: Solution,
    replacesEdits = false,
  ): Promise<void> {
    await this.git.changes.run(itemId, t`Failed to resolve the conflict`, async (spaceId) => {
      const options = { path, solution, replacesEdits };
      const kind = await this.api.gitSolve(spaceId, itemId, options);
      if (kind === "solved") await this.git.check(itemId);
      else this.ask({ itemId, path, solution });
    });
  }

  @action private ask(question: SolveQuestion) {
    this.solveConfirm = question;
  }

  private takeEnd(itemId: string) {
    this.git.commit.takeStatus(itemId, { files: [], operation: null });
  }
}
