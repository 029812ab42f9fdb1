import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import {
  decideTurnChange,
  decideTurnChangePath,
  selectTurnChangePathStatuses,
  selectUnsentDecisions,
} from "../../../sync/queries/reviewed-changes.ts";
import type {
  ChangeScope,
  RestoreOutcome,
  SnapshotVersion,
  TurnChangeType,
} from "../../../types/changes.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { waitAtMost } from "../../ground/db/time-limit.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import {
  type ChangeBackend,
  FilesChangeBackend,
  type RestoreOptions,
  StorageChangeBackend,
} from "./change-backends.ts";
import type { ChangeManifest, RestoreResult, TurnChange } from "./turn-change.ts";

const sendingLimitMs = 20_000;
const knownOutcomes: readonly RestoreOutcome[] = ["succeeded", "partial", "unavailable"];

/** Reads and restores checkpoints wherever they lie, and writes down what the user has decided. */
export class TurnChangeService {
  private readonly backends: Record<TurnChangeType, ChangeBackend>;

  constructor(private readonly runtime: AppRuntime) {
    this.backends = {
      files: new FilesChangeBackend(runtime),
      storage: new StorageChangeBackend(runtime),
    };
  }

  async manifest(change: TurnChange): Promise<ChangeManifest> {
    return { ...(await this.backends[change.type].manifest(change)), type: change.type };
  }

  async readSnapshot(change: TurnChange, path: string, version: SnapshotVersion) {
    const { data } = await this.backends[change.type].readSnapshot(change, path, version);
    return typeof data === "string" ? decodeBase64(data) : null;
  }

  /** Touches no file, and so needs no network: sync takes the decision to the service. */
  accept(change: TurnChange, scope: ChangeScope): Promise<void> {
    return this.markTurnChangeStatus(change, scope, "accepted");
  }

  /** Files that did not come back stay as they were marked. */
  async restore(
    change: TurnChange,
    scope: ChangeScope,
    options: RestoreOptions,
  ): Promise<RestoreResult> {
    const reply = await this.backends[change.type].restore(change, scope, options);
    const status = knownOutcomes.find((outcome) => outcome === reply.status) ?? "failed";
    const paths = reply.restoredPaths ?? [];
    const restored: ChangeScope = status === "succeeded" ? scope : { type: "paths", paths };
    await this.markTurnChangeStatus(change, restored, "restored");
    const { newerPaths = [], threadTitles = [], errors = [] } = reply;
    const { changeId } = change;
    return { changeId, restoredPaths: paths, newerPaths, threadTitles, status, errors };
  }

  /**
   * What is still to be decided of a change, hidden files included. Read from the table, since the
   * store hears of a decision only some moments after it.
   */
  async pendingScope(
    change: TurnChange,
    without: ReadonlySet<string> = new Set(),
  ): Promise<ChangeScope | null> {
    const rows = await this.runtime.db.getAll(...selectTurnChangePathStatuses(change.id));
    const pending = rows.filter((row) => row.status === "pending");
    const paths = pending.map((row) => String(row.path)).filter((path) => !without.has(path));
    if (paths.length === 0) return null;
    return paths.length === rows.length ? { type: "all" } : { type: "paths", paths };
  }

  /**
   * Resolves when the service knows what the user has decided: an undo of whole turns goes by that, and a
   * "Keep" that came after it would be lost.
   */
  async decisionsSent(): Promise<void> {
    const { db, syncStatus } = this.runtime;
    if (syncStatus.isPausing) syncStatus.retryConnection();
    let stopWatch: Disposer | undefined;
    const sent = new Promise<void>((resolve) => {
      const onRows = (rows: SqlRow[]) => rows.length === 0 && resolve();
      stopWatch = db.watchRows(...selectUnsentDecisions(), onRows, runInAction);
    });
    const { isLate } = await waitAtMost(sendingLimitMs, sent);
    stopWatch?.();
    if (isLate)
      throw new Error(t`Your last changes haven't been saved yet. Try again in a moment.`);
  }

  private markTurnChangeStatus(
    { id }: TurnChange,
    scope: ChangeScope,
    status: "accepted" | "restored",
  ): Promise<void> {
    const now = Date.now();
    const statements =
      scope.type === "all"
        ? decideTurnChange(id, status, now)
        : scope.paths.map((path) => decideTurnChangePath(id, path, status, now));
    return writeAll(this.runtime.db, statements);
  }
}

function decodeBase64(data: string): Uint8Array {
  const text = atob(data);
  const bytes = new Uint8Array(text.length);
  // Some ten times as fast as `Uint8Array.from`, which counts for a file of megabytes.
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
  return bytes;
}
