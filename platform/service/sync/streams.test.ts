import { expect, test } from "vitest";
import { Database } from "../database.ts";
import { type Bucket, SyncStreams } from "./streams.ts";
import { SyncedRows } from "./synced-rows.ts";

test("finds again what it had found in a transaction that failed", () => {
  const database = new Database(":memory:");
  const rows = new SyncedRows(database);
  const streams = new SyncStreams(database, rows, { now: () => 0 });
  const settings = streams.open("anna", "user_settings", {}) as Bucket;
  rows.write("settings", "s", { user_id: "anna" });
  const evaluate = () => Array.from(streams.evaluate(settings));
  const failing = () => {
    evaluate();
    throw new Error("disk full");
  };
  expect(() => database.transaction(failing)).toThrow("disk full");
  expect(streams.entriesAfter(settings, 0, 0, 10)).toEqual([]);
  evaluate();
  expect(streams.entriesAfter(settings, 0, 0, 10)).toMatchObject([{ id: "s", isSelected: true }]);
  database.close();
});
