import { expect, test } from "vitest";
import { pendingReviewRows, reviewRowDirLabel, reviewRowFileInfo } from "./review-rows.ts";
import { testChangePath } from "./testing.ts";

test("one path on two computers is two files, each with its computer's name", () => {
  const onComputer = (id: string, computerId: string) =>
    testChangePath(id, {
      ...{ computerId, containerId: undefined, path: "/etc/app.conf", type: "files" },
    });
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
