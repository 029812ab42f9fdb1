/*
 * Tests DriveList with a real DriveSelection on a made-up drive: what a double click does to a
 * folder, and where the selection goes when another page arrives. The rows hold just the fields
 * that the tested paths read, hence the casts.
 */
import { observable, runInAction } from "mobx";
import { expect, test } from "vitest";
import { LOAD_MORE_KEY_PREFIX } from "#shared/runtime/files/drive/node-keys.ts";
import { DriveSelection } from "#shared/runtime/files/drive/selection/drive-selection.ts";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { DriveList, type RowsOfDrive } from "./drive-list.ts";

const more = `${LOAD_MORE_KEY_PREFIX}files::`;
const keyPress = (key: string) => ({ key, shiftKey: false, ctrlKey: false, metaKey: false });
const rowsOf = (...keys: string[]) => keys.map((key) => ({ key }) as DriveFlatRow);

test("a double click leaves a folder open", () => {
  const [row] = rowsOf("docs") as [DriveFlatRow];
  Object.assign(row, { flags: { isContainer: true }, hasChildren: true, node: {} });
  const opened: DriveFlatRow[] = [];
  const selection = new DriveSelection(() => ["docs"]);
  const list = new DriveList({ rows: [row], selection } as unknown as RowsOfDrive, {
    open: (one) => opened.push(one),
  });
  // The second click has detail 2 and returns before opening, so the row is opened once.
  for (const detail of [1, 2]) list.click(row, { ...keyPress(""), detail });
  expect(opened).toEqual([row]);
});

test.each([
  ["the last", ["a", "b", "c", "d"]],
  ["one of several", ["a", "b", "c", "d", more]],
])("the keys go on with the first new row once %s page is there", async (_, keys) => {
  // Shallow, so replacing rows is noticed while the rows themselves stay plain objects.
  const drive = observable({ rows: rowsOf("a", "b", more) }, {}, { deep: false });
  const selection = new DriveSelection(() => drive.rows.map(({ key }) => key));
  const list = new DriveList(
    Object.assign(drive, { selection, loadMore: async () => {} }) as unknown as RowsOfDrive,
    { open() {} },
  );
  // End selects the last row, "Load more…", and Enter then loads its page.
  list.press(keyPress("End"));
  list.press(keyPress("Enter"));
  // Once loading is empty, loadMore waits for the rows to change.
  await expect.poll(() => list.loading.size).toBe(0);
  runInAction(() => {
    drive.rows = rowsOf(...keys);
  });
  // The row below b is now c.
  await expect.poll(() => list.selection.selectedIdsArray).toEqual(["c"]);
});
