/*
 * Checks for one row after another that opening it does exactly one of two things: it hands one
 * tab to the navigation or toggles the row in the tree. The rows get their flags from the real
 * `driveNodeFlags`, so the cases cover that step too.
 */
import { expect, test, vi } from "vitest";
import type { TabConfig } from "../../../../types/tab-config.ts";
import { testRuntime } from "../../../testing.ts";
import type { PaneNavigation } from "../../../workspace/panes/navigation/pane-navigation.ts";
import type { DriveItem } from "../drive-items.ts";
import type { DriveFlatRow } from "./drive-row.ts";
import { driveNodeFlags } from "./node-flags.ts";
import { openRow } from "./open-row.ts";

function rowOf(key: string, traits: Partial<DriveItem>): DriveFlatRow {
  const item: DriveItem = {
    id: key,
    type: "file",
    name: "n",
    path: "a/n",
    parentPath: "",
    ...traits,
  };
  const { name, path: fullPath, type } = item;
  // This one key marks a skill's folder, which is all that sets "fs:box:skill" apart from
  // "fs:box:docs" below.
  const flags = driveNodeFlags(item, key, new Set(), new Set(["fs:box:skill"]));
  return { key, node: { key, name, fullPath, type, item }, flags } as DriveFlatRow;
}

const spaceId = "space";
const file = (filePath: string) => ({ type: "file", spaceId, containerId: "box", filePath });
const app = (appId: string) => ({ type: "app", spaceId, appId, appName: "n" });

// The last column is the tab expected, or null where the row should unfold. The odd characters in
// the first path must come through unescaped, and "draft" must open its parent "app".
test.each<[string, DriveFlatRow, object | null]>([
  ["a file of a container", rowOf("fs:box:a#b?/1\\0%.txt", {}), file("a#b?/1\\0%.txt")],
  ["a folder", rowOf("fs:box:docs", { type: "folder" }), null],
  ["a skill's folder", rowOf("fs:box:skill", { type: "folder" }), file("skill/SKILL.md")],
  ["a storage", rowOf("box", { type: "storage" }), null],
  ["an app", rowOf("app", { type: "app" }), app("app")],
  ["the build of an app", rowOf("draft", { type: "app", parentDriveItemId: "app" }), app("app")],
])("opens %s", (_, row, config) => {
  const opened: TabConfig[] = [];
  const toggleExpanded = vi.fn();
  const navigation = { openResource: ({ config }: { config: TabConfig }) => opened.push(config) };
  const runtime = testRuntime({
    panes: { navigation: navigation as unknown as PaneNavigation },
    space: { currentSpaceId: spaceId },
  });
  openRow(runtime, { toggleExpanded }, row);
  expect(opened).toEqual(config ? [config] : []);
  // A row that opened a tab must not have been toggled as well.
  expect(toggleExpanded.mock.calls).toEqual(config ? [] : [[row.key]]);
});
