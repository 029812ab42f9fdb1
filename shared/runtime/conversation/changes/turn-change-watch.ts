/*
 * Keeps a turn changes store in step with the runtime's database through three live queries: the
 * changes, their paths, and the names of the containers those paths lie in. The third query
 * depends on the second, since it is built from the paths that the index holds. The disposer that
 * comes back ends all three watches.
 */
import { runInAction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectDriveItemNames } from "../../../sync/queries/drive.ts";
import { selectTurnChangePaths, selectTurnChanges } from "../../../sync/queries/turn-changes.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import { watchUserRows } from "../../ground/sync/watch-user-rows.ts";
import { turnChangeFromRow, turnChangePathFromRow } from "./turn-change.ts";
import type { TurnChangesStore } from "./turn-changes-store.ts";

/** Fills the store with the changes of whichever space is open, and the names of their containers. */
export function watchTurnChanges(runtime: AppRuntime, store: TurnChangesStore): Disposer {
  const { index, containerNames, diffs } = store;
  const changeOf = oncePerRow(turnChangeFromRow);
  const pathOf = oncePerRow(turnChangePathFromRow);
  const selectContainerNames = () => {
    // Rows without a container give an empty string, which the filter drops. The set and the sort
    // make the same containers give the same query, whatever the order of the rows.
    const ids = new Set(index.paths.map((row) => row.containerId ?? ""));
    return selectDriveItemNames([...ids].filter(Boolean).sort());
  };
  const setContainerNames = (rows: SqlRow[]) =>
    containerNames.replace(rows.map(({ id, name }) => [id, name] as [string, string]));

  const disposers = new Disposers();
  disposers.add(
    watchUserRows(runtime, selectTurnChanges, {
      onRows: (rows) => index.setChanges(rows.map(changeOf)),
      forget: () => index.setChanges([]),
    }),
    watchUserRows(runtime, selectTurnChangePaths, {
      onRows: (rows) => index.setPaths(rows.map(pathOf)),
      forget() {
        // Names and diffs belong to the paths, so they are dropped together with them.
        index.setPaths([]);
        containerNames.clear();
        diffs.clear();
      },
    }),
    runtime.db.watchQuery(selectContainerNames, setContainerNames, runInAction),
  );
  return () => disposers.dispose();
}

/** A row that has not changed is delivered as the same object, and gives the same record. */
function oncePerRow<Value>(read: (row: SqlRow) => Value): (row: SqlRow) => Value {
  // Weak keys let a record go once nothing else holds its row.
  const known = new WeakMap<SqlRow, Value>();
  return (row) => {
    const value = known.get(row) ?? read(row);
    known.set(row, value);
    return value;
  };
}
