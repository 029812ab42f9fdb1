/*
 * Holds the agent's file changes for the open space and offers them to the views and to the undo
 * logic. Between init and close, a watch on the database fills the index and the container names,
 * and the queries here read from those. Choosing rows comes first and acting on them second:
 * pending rows are traced back to the changes that own them, and those are kept or restored.
 * Accepting one change goes straight to the service, while batches and restores pass through the
 * decisions object.
 */
import { plural } from "@lingui/core/macro";
import { observable } from "mobx";
import type { ChangeScope } from "../../../types/changes.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { RestoreOptions } from "./change-backends.ts";
import { ChangeDecisions } from "./change-decisions.ts";
import { ChangeIndex } from "./change-index.ts";
import {
  distinct,
  laterRows,
  laterTurnsText,
  messageOrder,
  undoQuestion,
} from "./restore-warning.ts";
import {
  type ChangedFileInfo,
  type ChangeReviewRow,
  type ChangeViewLookups,
  changedFileInfo,
  historyReviewRow,
  type MessageChangesFooter,
  pendingReviewRows,
} from "./review-rows.ts";
import { groupRows } from "./row-groups.ts";
import {
  type RestoreResult,
  type TurnChange,
  type TurnChangePath,
  turnChangeFromPath,
} from "./turn-change.ts";
import { TurnChangeDiffs } from "./turn-change-diffs.ts";
import { TurnChangeService } from "./turn-change-service.ts";
import { watchTurnChanges } from "./turn-change-watch.ts";

/** The files that the agent has changed in the open space, which the user keeps or undoes. */
export class TurnChangesStore implements RuntimeModule {
  readonly index = new ChangeIndex();
  readonly containerNames = observable.map<string, string>();
  readonly service: TurnChangeService;
  /**
   * Gets the store while it is still being built: the lookups, the service and the decisions are
   * not set at this point, so the constructor of the diffs must not read them.
   */
  readonly diffs = new TurnChangeDiffs(this);

  /**
   * Each lookup reads the current state when it is called, so rows built later see new names,
   * labels and counts. They also spare the row builders from knowing the store.
   */
  readonly viewLookups: ChangeViewLookups = {
    containerName: (id) => this.containerNames.get(id),
    computerLabel: (id) => this.runtime.computerSettings.computerLabelMap.get(id),
    isComputerOnline: (id) =>
      this.runtime.computerSettings.entries.some((entry) => entry.id === id && entry.isOnline),
    lineStats: (id) => this.diffs.lineStats.get(id) ?? null,
  };

  private readonly decisions: ChangeDecisions;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.service = new TurnChangeService(runtime);
    this.decisions = new ChangeDecisions(runtime, this);
  }

  init() {
    this.disposers.add(watchTurnChanges(this.runtime, this));
  }

  close() {
    this.disposers.dispose();
  }

  get turnChanges(): readonly TurnChange[] {
    return this.index.changes;
  }

  get turnChangePaths(): readonly TurnChangePath[] {
    return this.index.paths;
  }

  /**
   * A change is found whether it carries the message id itself or only its paths do. One that is
   * found both ways appears once, and a path whose change has not arrived adds nothing.
   */
  changesForMessage(messageId: string): TurnChange[] {
    const owners = this.index.pathsOfMessage
      .get(messageId)
      .flatMap((row) => this.index.changeById.get(row.turnChangeId) ?? []);
    return distinct([...this.index.changesOfMessage.get(messageId), ...owners]);
  }

  changesForPath(containerId: string | null | undefined, path: string): TurnChangePath[] {
    return this.index.pathsOfFile(containerId, path);
  }

  findChangeForPath(row: TurnChangePath): TurnChange | null {
    const change = this.index.changeById.get(row.turnChangeId);
    return change ?? (row.changeId ? turnChangeFromPath(row) : null);
  }

  /**
   * Looks at destinations as well as paths, so a file that was moved into the folder is found too.
   */
  expandFolder(change: TurnChange, folderPath: string): string[] {
    const rows = this.index.pathsOfChange.get(change.id);
    const paths = [
      ...rows.map((row) => row.path),
      ...rows.flatMap((row) => row.destinationPath ?? []),
    ];
    // The closing slash keeps neighbours out: "src" takes "src/a.ts" but not "src-old/a.ts".
    const prefix = folderPath.endsWith("/") ? folderPath : `${folderPath}/`;
    return distinct(paths).filter((path) => path === folderPath || path.startsWith(prefix));
  }

  messageOrderForThread(threadId: string): string[] {
    return messageOrder(this.index, threadId);
  }

  /**
   * A path that was kept still counts, since only restored ones are left out.
   */
  hasRestorablePathsForMessage(messageId: string): boolean {
    return this.index.pathsOfMessage.get(messageId).some((row) => row.status !== "restored");
  }

  /**
   * One expired change is enough, even when the message has others that are not.
   */
  isMessageCheckpointExpired(messageId: string): boolean {
    return this.changesForMessage(messageId).some((change) => change.status === "expired");
  }

  /** Whether the snapshots of a row can be asked for just now. */
  isReachable({ computerId }: TurnChangePath): boolean {
    // A file in the storage has no computerId and needs only the server; a file on a computer
    // needs both to be online.
    const { server } = this.runtime;
    return server.reachable && (!computerId || this.viewLookups.isComputerOnline(computerId));
  }

  pendingPathsForThread(threadId: string): TurnChangePath[] {
    return this.pendingAmong(this.index.pathsOfThread.get(threadId));
  }

  pendingPathsForMessage(messageId: string): TurnChangePath[] {
    return this.pendingAmong(this.index.pathsOfMessage.get(messageId));
  }

  pathDisplayName(row: TurnChangePath): ChangedFileInfo {
    const lookups = this.viewLookups;
    return { ...changedFileInfo(row, lookups), lineStats: lookups.lineStats(row.id) };
  }

  filesForMessage(messageId: string): ChangedFileInfo[] {
    return this.index.pathsOfMessage.get(messageId).map((row) => this.pathDisplayName(row));
  }

  /**
   * Gives null for a message without files, so no label for zero is made. The number is that of
   * path rows, one for each file listed.
   */
  messageChangesFooter(messageId: string): MessageChangesFooter | null {
    const files = this.filesForMessage(messageId);
    const count = files.length;
    if (count === 0) return null;
    return { files, label: plural(count, { one: "Changed # file", other: "Changed # files" }) };
  }

  pendingReviewRowsForMessage(messageId: string): ChangeReviewRow[] {
    return pendingReviewRows(this.pendingPathsForMessage(messageId), this.viewLookups);
  }

  historyReviewRowsForMessage(messageId: string): ChangeReviewRow[] {
    if (!this.isMessageCheckpointExpired(messageId)) return [];
    const rows = this.index.pathsOfMessage.get(messageId);
    return rows.map((row) => historyReviewRow(row, this.viewLookups));
  }

  /**
   * Pending rows take precedence over history, so expired files are listed only once nothing of
   * the message is waiting.
   */
  messageReviewRows(messageId: string): ChangeReviewRow[] {
    const pending = this.pendingReviewRowsForMessage(messageId);
    return pending.length > 0 ? pending : this.historyReviewRowsForMessage(messageId);
  }

  /** The later turns of its thread whose text would go with the undo of these files. */
  laterTurnCount(change: TurnChange, paths: readonly string[]): number {
    // Several files of one later turn count once: rows of the messages m2, m2 and m3 give 2.
    return distinct(laterRows(this.index, change, paths).map((row) => row.messageId)).length;
  }

  /** For an undo of all these: what goes with it besides. */
  restoreWarningForPathRows(rows: readonly TurnChangePath[]) {
    const pathsOf = (group: readonly TurnChangePath[] = []) => group.map((row) => row.path);
    const byChange = groupRows(rows, (row) => row.turnChangeId);
    // Later rows that are themselves to be undone are no extra loss. With a.txt from turns 1 and 2
    // both given, the row of turn 2 is later than turn 1 but is left out, so the count is 0. The
    // set compares objects, so callers must pass the rows of the index and not copies.
    const meant = new Set(rows);
    const others = this.changesOwning(rows)
      .flatMap((change) => laterRows(this.index, change, pathsOf(byChange.get(change.id))))
      .filter((row) => !meant.has(row));
    const laterTurnCount = distinct(others.map((row) => row.messageId)).length;
    // A file that several turns have changed is asked about as one file.
    const question = undoQuestion(distinct(pathsOf(rows)).length);
    const copy = laterTurnCount > 0 ? `${question} ${laterTurnsText(laterTurnCount)}` : question;
    return { copy, laterTurnCount };
  }

  accept(change: TurnChange, scope: ChangeScope): Promise<void> {
    return this.service.accept(change, scope);
  }

  acceptPath(change: TurnChange, path: string): Promise<void> {
    return this.accept(change, { type: "paths", paths: [path] });
  }

  /** Keeps a file: all that waits there in the thread of this row. */
  async acceptFile({ threadId, containerId, computerId, path }: TurnChangePath): Promise<void> {
    // The path alone does not identify a file, as the same path can exist on two computers or in
    // two containers.
    const isOfFile = (row: TurnChangePath) =>
      row.path === path && row.containerId === containerId && row.computerId === computerId;
    // The list is made before the first request, so rows that change meanwhile do not disturb the
    // loop. The requests run one after another, and one that fails ends the loop with the
    // remaining rows still pending.
    for (const row of this.pendingPathsForThread(threadId).filter(isOfFile)) {
      const change = this.findChangeForPath(row);
      if (change) await this.acceptPath(change, row.path);
    }
  }

  /** With whatever else the same turns have changed. */
  acceptAll(rows: readonly TurnChangePath[]): Promise<void> {
    return this.decisions.acceptPending(this.changesOwning(rows));
  }

  acceptAllForMessage(messageId: string): Promise<void> {
    return this.acceptAll(this.pendingPathsForMessage(messageId));
  }

  /** Every restore tells the user itself what went wrong; a request that fails is thrown as well. */
  restore(
    change: TurnChange,
    scope: ChangeScope,
    options: RestoreOptions = { force: false },
  ): Promise<RestoreResult> {
    return this.decisions.restore(change, scope, options);
  }

  /**
   * Left out, the options fall to the default of restore, which does not force.
   */
  restorePath(change: TurnChange, path: string, options?: RestoreOptions): Promise<RestoreResult> {
    return this.restore(change, { type: "paths", paths: [path] }, options);
  }

  /** With whatever else the same turns have changed. */
  restoreAll(
    rows: readonly TurnChangePath[],
    options: RestoreOptions = { force: false },
  ): Promise<RestoreResult[]> {
    return this.decisions.restorePending(this.changesOwning(rows), options);
  }

  private pendingAmong(rows: readonly TurnChangePath[]): TurnChangePath[] {
    return rows.filter((row) => row.status === "pending");
  }

  /** Oldest first. */
  private changesOwning(rows: readonly TurnChangePath[]): TurnChange[] {
    // Keeps one row for each change, so a change with five rows is looked up and acted on once.
    // Rows whose change cannot be found drop out.
    const oneOfEach = new Map(rows.map((row) => [row.turnChangeId, row]));
    const changes = [...oneOfEach.values()].flatMap((row) => this.findChangeForPath(row) ?? []);
    // Sorts in place, which is fine because flatMap has just made this array and the index does
    // not share it.
    return changes.sort((a, b) => a.createdAt - b.createdAt);
  }
}
