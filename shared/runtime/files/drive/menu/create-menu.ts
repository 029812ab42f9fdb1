/*
 * Builds the menu for the drive's top level, where no row tells the place, and carries out two of
 * its entries itself: connecting a repository and uploading picked files. The others go straight
 * to the runtime or the tree. Building the menu starts nothing; work begins when an entry's run is
 * called.
 */
import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../../app-runtime.ts";
import { askForApp } from "../../../apps/catalog/ask-for-app.ts";
import { awaitDialog } from "../../../ground/page/await-dialog.ts";
import { fetchCommandCode } from "../../../ground/page/fetch-code.ts";
import { pickFiles } from "../../../ground/page/pick-files.ts";
import { createSkill } from "../skills/create-skill.ts";
import type { RowTree } from "../tree/row-tree.ts";
import { type DriveMenu, menuOf } from "./menu-entry.ts";

/** What can be added to a drive without a place for it. */
export function createMenu(runtime: AppRuntime, tree: RowTree): DriveMenu {
  // Left out of the menu, not just disabled, where the runtime has no local mounts.
  const mountFolder = {
    id: "mountFolder",
    label: t`Connect local folder`,
    run: () => void tree.mounts.connectChosen(),
  };
  return menuOf([
    [
      { id: "upload", label: t`Upload files`, run: () => void uploadPicked(runtime, tree) },
      { id: "app", label: t`New app`, run: () => askForApp(runtime) },
      { id: "skill", label: t`New skill`, run: () => void createSkill(runtime) },
      { id: "folder", label: t`New folder`, run: () => void tree.commands.createFolder() },
      { id: "connectRepo", label: t`Connect git repo`, run: () => void connectRepo(runtime) },
      ...(runtime.isLocalMountAvailable ? [mountFolder] : []),
    ],
  ]);
}

async function connectRepo(runtime: AppRuntime): Promise<void> {
  // Imported on demand, so this code is loaded only once the entry is chosen.
  const load = () => import("../../git/connecting/connect-repo-store.ts");
  const fetching = fetchCommandCode(runtime, load);
  await awaitDialog(runtime, fetching, ({ openConnectRepo }) => openConnectRepo(runtime));
}

/** They go where everything lies that has no other place. */
async function uploadPicked({ toast }: AppRuntime, tree: RowTree): Promise<void> {
  const files = await pickFiles();
  // Ends before the storage is looked for, so picking nothing never shows the error below.
  if (files.length === 0) return;
  const storage = tree.items.items.find(({ isManaged }) => isManaged);
  if (!storage) {
    toast.error(t`Files can only be uploaded into a container (app, repo, or storage)`);
    return;
  }
  // Opened before the upload is awaited, so the storage already stands open while files are on
  // their way. The empty path below is its top level.
  tree.expansion.expand(storage.id);
  await tree.uploads.upload(files, { containerId: storage.id, path: "" });
}
