import { mkdirSync } from "node:fs";
import { autorun } from "mobx";
import { expect, onTestFinished, vi } from "vitest";
import { fsNodeKey } from "#shared/runtime/files/drive/node-keys.ts";
import type { DriveTree } from "#shared/runtime/files/drive/tree/drive-tree.ts";
import { openFiles } from "./drive-files.ts";

/** The tree of somebody whose storage "Files" lies open, with "docs/plan.md", "a.txt" and "b.txt". */
export async function openDrive() {
  const drive = await openFiles();
  const { containerId, folder, put, runtime } = drive;
  mkdirSync(`${folder}/docs/deep`, { recursive: true });
  put("a.txt", "b.txt", "docs/plan.md");
  await runtime.db.execute(
    `INSERT OR REPLACE INTO drive_items (id, space_id, name, path, parent_path, type)
     VALUES (?, ?, 'Files', 'Files', '', 'storage')`,
    [containerId, runtime.space.currentSpaceId],
  );
  runtime.drive.init();
  await runtime.drive.openTree();
  const tree = runtime.drive.tree as DriveTree;
  let names: string[] = [];
  const stop = autorun(() => {
    names = tree.rows.slice(1).map(({ node }) => node.name);
  });
  onTestFinished(() => {
    stop();
    runtime.drive.close();
  });
  const keyOf = (path: string) => fsNodeKey(containerId, path);
  const shows = (...expected: string[]) =>
    vi.waitFor(() => expect(names).toEqual(expected), { timeout: 5000 });
  tree.toggleExpanded(containerId);
  tree.toggleExpanded(keyOf("docs"));
  await shows("docs", "deep", "plan.md", "a.txt", "b.txt");
  const rowsOf = (...paths: string[]) =>
    tree.rows.filter(({ key }) => paths.map(keyOf).includes(key));
  const nameIt = (name: string) => {
    tree.nameField.update(name);
    return tree.nameField.finish();
  };
  return { ...drive, tree, keyOf, shows, rowsOf, nameIt };
}
