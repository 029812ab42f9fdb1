import { mkdirSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { openDrive } from "../../../../../tests/helpers/drive-tree.ts";
import { type DriveFileTarget, parseLinkTarget } from "../../../../url/deep-link.ts";
import { openDriveFile } from "./open-routes.ts";
import type { PaneNavigation } from "./pane-navigation.ts";

test("a link opens what lies there, whatever its name looks like", async () => {
  const { containerId, folder, put, runtime } = await openDrive();
  // Of this folder nobody has seen the files yet.
  mkdirSync(`${folder}/docs/deep/v2.1`);
  put("docs/deep/LICENSE");
  await runtime.db.execute(
    `INSERT INTO drive_items (id, space_id, name, path, parent_path, type)
     VALUES ('letters', ?, 'Dr. Miller', 'Dr. Miller', '', 'folder')`,
    [runtime.space.currentSpaceId],
  );
  const opened: string[] = [];
  vi.spyOn(runtime.drive, "openFolderReference").mockImplementation(async (folder) => {
    return opened.push(`folder ${folder.containerId}/${folder.path}`) > 0;
  });
  const openResource = ({ config }: { config: { filePath: string } }) => {
    opened.push(`file ${config.filePath}`);
    return { revealPart() {} };
  };
  const navigation = { openResource } as unknown as PaneNavigation;
  const open = (path: string) =>
    openDriveFile(
      navigation,
      runtime,
      parseLinkTarget(`tovane://file/${path}`) as DriveFileTarget,
      {},
    );
  for (const path of ["docs/deep/v2.1", "docs/deep/LICENSE", "new.txt", "Files?kind=storage"]) {
    await open(`${containerId}/${path}`);
  }
  await open("letters/Dr. Miller");
  await open("main/Sales of May.png");
  expect(opened).toEqual([
    `folder ${containerId}/docs/deep/v2.1`,
    "file docs/deep/LICENSE",
    "file new.txt",
    `folder ${containerId}/`,
    "folder letters/",
    "file Sales of May.png",
  ]);
});
