/*
 * Builds a test runtime whose settings query answers only when the test calls answer. Writes are
 * spies that report one changed row and store nothing, so a test has to deliver the row it expects
 * back. Session and sync status are observable, so changing them in an action sets off the
 * reactions under test.
 */
import { observable, runInAction } from "mobx";
import { onTestFinished, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { OnRows } from "../../ground/db/query.ts";
import type { RuntimeOptions } from "../../runtime-options.ts";
import { type FakeStores, testRuntime } from "../../testing.ts";

/** A runtime with Anna signed in, whose settings row arrives when the test says. */
export function runtimeWithSettings(fakes: FakeStores = {}, options: Partial<RuntimeOptions> = {}) {
  const written = { rows: [], rowsAffected: 1, changes: 1 };
  let deliver: OnRows = () => {};
  const db = {
    insert: vi.fn(async (_table: string, _row: SqlRow) => written),
    update: vi.fn(
      async (_table: string, _patch: SqlRow, _where: string, _ids?: unknown) => written,
    ),
    getAll: vi.fn(async (): Promise<SqlRow[]> => []),
    // Keeps the callback of the latest watch only, so an answer goes to the user followed last.
    watchRows(_sql: string, _params: unknown, onRows: OnRows) {
      deliver = onRows;
      return () => {};
    },
  };
  const session = observable({
    user: { id: "anna", email: "" } as { id: string; email: string } | null,
    activeSession: { type: "user" as const, userId: "anna", email: "" },
    isLoggedInAsUser: true,
  });
  const syncStatus = observable({ hasSynced: true });
  const runtime = testRuntime({ db, session, syncStatus, ...fakes }, options);
  // Follows the signed-in user immediately, which registers the watch; answer would reach nobody
  // before this.
  runtime.userPreferences.init();
  onTestFinished(() => runtime.userPreferences.close());

  /** The local database answers with these columns, or that there is no row. */
  const answer = (columns: SqlRow | null) =>
    runInAction(() => deliver(columns ? [{ id: "stored", user_id: "anna", ...columns }] : []));
  return { runtime, db, session, syncStatus, answer };
}
