/*
 * Checks the labels, the counts and the order on one short list of changes.
 */
import { expect, test } from "vitest";
import { pendingKinds } from "./pending-kinds.ts";

test("counts the changes of each kind, and keeps those of equal number in their order", () => {
  // "threads" comes second but occurs twice, so it leads; the other three tie at one.
  const tables = ["spaces", "threads", "messages", "threads", "browser_tabs"];
  const changes = tables.map((table, index) => ({ table, op: "PUT", id: String(index) }));
  expect(pendingKinds(changes).map(({ label, count }) => `${label} ${count}`)).toEqual([
    "Threads 2",
    "Spaces 1",
    "Messages 1",
    "Browser Tabs 1",
  ]);
});
