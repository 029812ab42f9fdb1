/*
 * Sends what members do with databases to the service, and records which action is running and why
 * the last one failed. The public actions build their requests and hand them to `run`, which
 * answers true or false instead of rejecting. No action edits the lists, which are computed from
 * the synced rows. An error belongs to the space and the user it arose under, and goes when either
 * changes.
 */
import { t } from "@lingui/core/macro";
import { action, compareStructural, computed, observable, reaction } from "mobx";
import { pathSegment } from "../../../url/api-path.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import type { DatabaseRow, RealtimeSyncAction } from "./database-entry.ts";

export type DatabaseAction = "create" | "rename" | "delete" | "restore" | RealtimeSyncAction;

/** What members do with the databases of the open space. The list changes as sync brings the rows. */
export class DatabasesStore {
  /** The action in progress, and its database; a new one has no id. */
  @observable private accessor busyAction: DatabaseAction | null = null;
  @observable private accessor busyId: string | null = null;
  /** Why the last action has failed. */
  @observable accessor error: string | null = null;
  private readonly stopFollowing: () => void;

  constructor(private readonly runtime: AppRuntime) {
    // `place` is a new array each time, so it is compared by content. By reference, a new user
    // object with the same id would clear the error too.
    this.stopFollowing = reaction(
      () => this.place,
      () => this.clearError(),
      { equals: compareStructural },
    );
  }

  close() {
    this.stopFollowing();
  }

  @computed get activeDbs(): readonly DatabaseRow[] {
    return this.rows.filter(({ deleted_at }) => deleted_at === null);
  }

  @computed get deletingDbs(): readonly DatabaseRow[] {
    return this.rows.filter(({ deleted_at }) => deleted_at !== null);
  }

  /**
   * Counts those that are being deleted as well.
   */
  get hasDatabases(): boolean {
    return this.rows.length > 0;
  }

  getDatabase(databaseId: string): DatabaseRow | undefined {
    return this.rows.find(({ id }) => id === databaseId);
  }

  isBusy(doing: DatabaseAction, databaseId: string | null = this.busyId): boolean {
    // Without an id the second comparison holds by itself, so the answer is whether the action
    // runs on any database.
    return this.busyAction === doing && this.busyId === databaseId;
  }

  @action clearError() {
    this.error = null;
  }

  /** Each answers whether it was done; `error` says why not. */
  async createDatabase(name: string): Promise<boolean> {
    const json = { name: name.trim() };
    // A blank name is refused without a request, and `error` is left as it was.
    if (!json.name) return false;
    return this.run("create", null, t`Failed to create database`, (path) =>
      // Who gets no answer would try again, and read that the name is taken.
      this.runtime.api.sendUntilAnswered((options) => this.rpc.post(path(), { json }, options)),
    );
  }

  async renameDatabase(id: string, name: string): Promise<boolean> {
    const json = { newName: name.trim() };
    if (!json.newName) return false;
    return this.run("rename", id, t`Failed to rename database`, (path) =>
      this.rpc.patch(path(id), { json }),
    );
  }

  deleteDatabase(id: string): Promise<boolean> {
    return this.run("delete", id, t`Failed to delete`, (path) => this.rpc.delete(path(id)));
  }

  restoreDatabase(id: string): Promise<boolean> {
    return this.run("restore", id, t`Failed to restore`, (path) =>
      this.rpc.patch(path(id, "restore")),
    );
  }

  changeSync(id: string, change: RealtimeSyncAction): Promise<boolean> {
    // The change is also the last segment of the path: "retry" posts to the database's sync/retry.
    // Renaming one of these values would change the address.
    return this.run(change, id, failedSyncTexts[change](), (path) =>
      this.rpc.post(path(id, "sync", change)),
    );
  }

  private get rows() {
    return this.runtime.databases.rows.rows;
  }

  private get rpc() {
    return this.runtime.api.rpc;
  }

  /** An answer that comes after a change of either concerns nobody any more. */
  private get place() {
    const { session, space } = this.runtime;
    // The order matters: `run` takes the first of the two as the space.
    return [space.currentSpaceId, session.user?.id] as const;
  }

  private async run(
    doing: DatabaseAction,
    databaseId: string | null,
    fallback: string,
    send: (path: (...segments: string[]) => `/${string}`) => Promise<Response>,
  ): Promise<boolean> {
    // Taken before the request, to tell afterwards whether the answer still concerns the same
    // space and user.
    const { place } = this;
    const [spaceId] = place;
    if (!spaceId) return false;
    this.setBusy(doing, databaseId);
    this.clearError();
    try {
      // The path is bound to the space in which the action began, even if the request is sent
      // again later. For the space "home", path("d", "restore") gives
      // /spaces/home/databases/d/restore.
      await expectOkResponse(send((...segments) => databasePath(spaceId, ...segments)));
      return true;
    } catch (error) {
      // After a change of space or user the reason is dropped, but the caller still gets false.
      if (compareStructural(place, this.place)) this.fail(failureText(error) || fallback);
      return false;
    } finally {
      // Runs after success, failure and a change of space alike, so no action stays marked as
      // busy.
      this.setBusy(null, null);
    }
  }

  @action private setBusy(doing: DatabaseAction | null, databaseId: string | null) {
    this.busyAction = doing;
    this.busyId = databaseId;
  }

  @action private fail(reason: string) {
    this.error = reason;
  }
}

/**
 * Functions rather than texts, so that each is translated when an action begins and not once, when
 * the module loads.
 */
const failedSyncTexts = {
  enable: () => t`Failed to enable realtime sync`,
  disable: () => t`Failed to disable realtime sync`,
  retry: () => t`Failed to retry realtime sync`,
};

/**
 * Without further segments this is the address of the whole collection, to which a new database is
 * posted. Each part goes through `pathSegment` before the slashes are added.
 */
export function databasePath(spaceId: string, ...segments: string[]): `/${string}` {
  return `/${["spaces", spaceId, "databases", ...segments].map(pathSegment).join("/")}`;
}

/** Makes it with the first view that shows databases. */
export function databasesOf(runtime: AppRuntime): DatabasesStore {
  // Later calls get the same store, so that views share its busy state and its error.
  runtime.databases.store ??= new DatabasesStore(runtime);
  return runtime.databases.store;
}
