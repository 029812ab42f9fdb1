import { t } from "@lingui/core/macro";
import { settleTurnChangePath } from "../../../sync/queries/reviewed-changes.ts";
import type { ChangeScope } from "../../../types/changes.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import type { RestoreOptions } from "./change-backends.ts";
import { laterRows } from "./restore-warning.ts";
import type { RestoreResult, TurnChange } from "./turn-change.ts";
import type { TurnChangesStore } from "./turn-changes-store.ts";

/** "Keep" and "Undo" where they concern more than one change. Lists of changes are oldest first. */
export class ChangeDecisions {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly store: TurnChangesStore,
  ) {}

  async acceptPending(changes: readonly TurnChange[]): Promise<void> {
    const { service } = this.store;
    for (const change of changes) {
      const scope = await service.pendingScope(change);
      if (scope) await service.accept(change, scope);
    }
  }

  async restore(
    change: TurnChange,
    scope: ChangeScope,
    options: RestoreOptions,
  ): Promise<RestoreResult> {
    const result = await this.restoreAndSettle(change, scope, options);
    this.reportFailure([result]);
    return result;
  }

  /**
   * A file ends as it was before the first of them, which settles the later ones. Where that has to ask, none is undone
   * before the answer.
   */
  async restorePending(
    changes: readonly TurnChange[],
    options: RestoreOptions,
  ): Promise<RestoreResult[]> {
    const results: RestoreResult[] = [];
    const left = new Set<string>();
    for (const change of changes) {
      const scope = await this.store.service.pendingScope(change, left);
      if (!scope) continue;
      const result = await this.restoreAndSettle(change, scope, options);
      results.push(result);
      const restored = new Set(result.restoredPaths);
      for (const path of this.pathsIn(change, scope)) if (!restored.has(path)) left.add(path);
    }
    this.reportFailure(results);
    return results;
  }

  private async restoreAndSettle(
    change: TurnChange,
    scope: ChangeScope,
    options: RestoreOptions,
  ): Promise<RestoreResult> {
    const { service } = this.store;
    const result = await service.restore(change, scope, options).catch((error) => {
      this.showError(failureText(error));
      throw error;
    });
    const isWhole = result.status === "succeeded";
    const paths = isWhole ? this.pathsIn(change, scope) : result.restoredPaths;
    await this.settleLaterTurns(change, paths);
    return result;
  }

  private pathsIn({ id }: TurnChange, scope: ChangeScope): readonly string[] {
    if (scope.type === "paths") return scope.paths;
    return this.store.index.pathsOfChange.get(id).map((row) => row.path);
  }

  /**
   * What later turns wrote into these files is gone, and "Undo" on it would bring back the text that was just
   * undone. The service settles those of other threads.
   */
  private async settleLaterTurns(change: TurnChange, paths: readonly string[]): Promise<void> {
    const statements = laterRows(this.store.index, change, paths)
      .filter((row) => row.computerId === change.computerId)
      .map((row) => settleTurnChangePath(row.id, Date.now()));
    if (statements.length === 0) return;
    await writeAll(this.runtime.db, statements);
  }

  /** About files that only wait for a yes, the user is asked. */
  private reportFailure(results: readonly RestoreResult[]) {
    const failed = results.filter(
      ({ status, errors, newerPaths }) =>
        status !== "succeeded" && (errors.length > 0 || newerPaths.length === 0),
    );
    if (failed.length > 0) this.showError(failed.flatMap(({ errors }) => errors)[0]);
  }

  private showError(error: unknown) {
    const text = typeof error === "string" && error ? error : t`Couldn't undo the file changes`;
    this.runtime.toast.error(text);
  }
}
