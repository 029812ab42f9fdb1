/*
 * Checks where rows for folders and files lead when they are chosen, with the drive's own opening
 * replaced by a spy.
 */
import { expect, test, vi } from "vitest";
import { startPanes } from "../panes/testing.ts";
import { poolResults } from "./found-results.ts";

test("a folder shows in the drive, and no empty file opens in its name", () => {
  const { runtime, titles } = startPanes();
  const show = vi.spyOn(runtime.drive, "openFolderReference").mockResolvedValue(true);
  const item = { id: "i", label: "Samples", path: "Samples", iconName: "folder" };
  const entry = { id: "e", containerId: "c", label: "docs", path: "a/docs", iconName: "folder" };
  // Three rows result: a storage, a file and a directory inside a container.
  const { files } = poolResults(runtime, {
    query: "",
    spaceId: "a",
    appIcons: new Map(),
    driveItems: [
      { ...item, itemType: "storage" },
      { ...item, itemType: "file", path: "b.txt" },
    ],
    fsEntries: [{ ...entry, iconName: "folder", isDir: true }],
    ...{ threads: [], olderThreads: [], skills: [], automations: [] },
  });
  // Rows run in the order drive items, then entries. The storage opens at its root, path "", the
  // directory at "a/docs", and only the file may add a tab.
  for (const { onSelect } of files) onSelect();
  expect(show.mock.calls).toEqual([
    [{ spaceId: "a", containerId: "i", path: "" }],
    [{ spaceId: "a", containerId: "c", path: "a/docs" }],
  ]);
  expect(titles()).toEqual(["b.txt"]);
});
