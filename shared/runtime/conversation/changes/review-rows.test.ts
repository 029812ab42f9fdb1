/*
 * Feeds hand-made rows and lookups to `pendingReviewRows` and checks how rows of one file merge
 * and how the place of a file is labelled.
 */
import { expect, test } from "vitest";
import { pendingReviewRows, reviewRowDirLabel, reviewRowFileInfo } from "./review-rows.ts";
import { testChangePath } from "./testing.ts";

test("one path on two computers is two files, each with its computer's name", () => {
  const onComputer = (id: string, computerId: string) =>
    testChangePath(id, {
      ...{ computerId, containerId: undefined, path: "/etc/app.conf", type: "files" },
    });
  // The rows "b" and "c" share computer and path and so become one; "a" has the same path on
  // another computer and stays apart.
  const rows = [onComputer("a", "desk"), onComputer("b", "attic"), onComputer("c", "attic")];
  const shown = pendingReviewRows(rows, {
    containerName: () => undefined,
    computerLabel: (id) => id.toUpperCase(),
    isComputerOnline: () => true,
    lineStats: () => null,
  });
  const labels = shown.map((row) => reviewRowDirLabel(reviewRowFileInfo(row)));
  expect(labels).toEqual(["DESK:/etc/", "ATTIC:/etc/"]);
});

test("a file that a later turn has deleted is listed as deleted, by the row that leads back to before", () => {
  const file = { path: "space/main/a.md" };
  const rows = [
    testChangePath("first", file),
    testChangePath("second", file),
    testChangePath("last", { ...file, kind: "unlink" }),
  ];
  // Added and removed lines of each row. They sum to 40 + 2 + 0 = 42 added and 0 + 1 + 41 = 42
  // removed.
  const lines = { first: [40, 0], second: [2, 1], last: [0, 41] };
  const [shown, ...others] = pendingReviewRows(rows, {
    containerName: () => undefined,
    computerLabel: () => undefined,
    isComputerOnline: () => true,
    lineStats: (id) => {
      const [added = 0, removed = 0] = lines[id as keyof typeof lines];
      return { added, removed };
    },
  });
  expect(others).toEqual([]);
  expect(shown).toMatchObject({
    id: "first",
    editType: "unlink",
    lineStats: { added: 42, removed: 42 },
    editSubtitle: { badge: "deleted", removed: 42 },
  });
});
