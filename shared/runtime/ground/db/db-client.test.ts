/*
 * Runs the base class's `watchRows` over a fixed series of results, without a database.
 */
import { expect, test, vi } from "vitest";
import type { QueryResult, SqlRow } from "../../../sync/engine.ts";
import { DbClient } from "./db-client.ts";

/** Offers results one after the other, and knows nothing of live queries. */
class SequenceClient extends DbClient {
  execute = vi.fn();
  getAll = vi.fn();
  writeTransaction = vi.fn();
  connect = vi.fn();
  reconnect = vi.fn();
  disconnect = vi.fn();
  protected engine = { currentStatus: Object(null), registerListener: () => () => {} };

  constructor(private readonly results: SqlRow[][]) {
    super();
  }

  override async *watch() {
    for (const rows of this.results) yield { rows } as QueryResult;
  }
}

test("delivers each result that differs from the last one, until it is stopped", async () => {
  // The first empty result is delivered because nothing came before it; the second equals it and
  // is skipped, as is the repeated id 1. Id 3 never arrives, since the delivery of id 2 stops the
  // watch.
  const client = new SequenceClient([[], [], [{ id: 1 }], [{ id: 1 }], [{ id: 2 }], [{ id: 3 }]]);
  const delivered: SqlRow[][] = [];
  const stop = client.watchRows(
    "q",
    [],
    (rows) => {
      delivered.push(rows);
      // `stop` is already assigned here, because results arrive only after `watchRows` has
      // returned.
      if (rows[0]?.id === 2) stop();
    },
    (deliver) => deliver(),
  );
  await vi.waitFor(() => expect(delivered).toHaveLength(3));
  expect(delivered).toEqual([[], [{ id: 1 }], [{ id: 2 }]]);
});
