/*
 * Checks how deleted items are nested in the trash when folders of the same path were deleted at
 * different times.
 */
import { expect, test } from "vitest";
import { testRuntime } from "../../../testing.ts";
import { FileChanges } from "../changes/file-changes.ts";
import { DriveItemChanges } from "../items/drive-item-changes.ts";
import { RowWarning } from "../tree/row-warning.ts";
import { DriveTrash } from "./drive-trash.ts";
import { TrashedFiles } from "./trashed-files.ts";

test("what was deleted with a folder, or out of it before, stands below that one", () => {
  const row = (path: string, deleted_at: number) => {
    const name = path.slice(path.lastIndexOf("/") + 1);
    // Path and time together make the id, as docs occurs twice.
    return { id: `${path} ${deleted_at}`, type: "folder", name, path, deleted_at };
  };
  const trashedRawRows = [
    row("docs/early", 1),
    row("docs", 2),
    row("docs/first", 2),
    row("docs/first/deep", 2),
    // Another folder that had the name afterwards.
    row("docs", 4),
    row("docs/second", 3),
    // Its folder is still there.
    row("plans/alone", 4),
  ];
  const runtime = testRuntime({ drive: { data: { trashedRawRows } as never } });
  const warning = new RowWarning(runtime);
  const changes = new DriveItemChanges(runtime, warning);
  const files = new TrashedFiles(
    runtime,
    new FileChanges(runtime, null as never),
    changes.leavingIds,
  );
  const trash = new DriveTrash(runtime, changes, files, warning, null as never);
  // Every row is opened, since the rows below a closed one would not be listed.
  for (const { id } of trashedRawRows) trash.toggleExpanded(id);
  // docs/early went at 1 and both docs folders later, so the earlier one, of 2, keeps it.
  // docs/second went at 3, which leaves just the docs of 4. No plans folder was deleted, so
  // plans/alone stays at the top.
  expect(trash.rows.map(({ depth, key }) => "  ".repeat(depth) + key)).toEqual([
    "plans/alone 4",
    "docs 2",
    "  docs/early 1",
    "  docs/first 2",
    "    docs/first/deep 2",
    "docs 4",
    "  docs/second 3",
  ]);
});
