import { t } from "@lingui/core/macro";
import { firstFreeName, splitName } from "../../../../sync/free-name.ts";
import { fileTextFrom } from "../../../../sync/line-ends.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import type { FileContent } from "../file-content.ts";

/** A repository that a member has disconnected while texts of its files were not saved. */
export interface LostFolder {
  name: string;
  /** The address of the member. */
  by: string;
}

/** Null where nobody knows, or the service can't be reached. */
export function findLostFolder(
  { api }: AppRuntime,
  { spaceId, containerId = "" }: { spaceId: string; containerId?: string },
): Promise<LostFolder | null> {
  return new DriveApi(api).driveDisconnectedFolder(spaceId, containerId).catch(() => null);
}

/** Puts the text as the user left it into the storage that every space has. Answers whether it is there. */
export async function saveCopy(runtime: AppRuntime, content: FileContent): Promise<boolean> {
  const { drive, fs, space, toast } = runtime;
  const { fileName, spaceId } = content;
  // The content of a tab which was not shown since the page began is still to be read.
  if (content.hasKeptEdit) await content.load(runtime);
  await drive.openTree();
  // The tree is that of the open space, which may be another one by now.
  const items = space.currentSpaceId === spaceId ? drive.tree?.items.items : [];
  const storage = items?.find(({ isManaged }) => isManaged);
  if (!drive.tree || !storage || content.hasKeptEdit || !content.hasUnsavedText) {
    toast.error(t`Couldn't save a copy of ${fileName}`);
    return false;
  }
  const entries = await fs.readEntries(storage.id, "");
  const [stem, ending] = splitName(fileName);
  const isTaken = (name: string) => entries?.some((entry) => entry.name === name) ?? false;
  const name = firstFreeName(stem, isTaken, ending);
  const file = new File([fileTextFrom(content.text, content.fileText)], name);
  const place = { containerId: storage.id, path: "" };
  const isThere = (await drive.tree.uploads.upload([file], place, { spaceId })) === "arrived";
  if (isThere) toast.success(t`Saved ${name} in "${{ storage: storage.name }}"`);
  return isThere;
}
