import { firstFreeName } from "../../../sync/free-name.ts";
import { DriveApi } from "../../api/drive-api.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { fileTextFrom } from "../content/line-ends.ts";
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

/** Puts the text as it is in the editor into the storage that every space has. Answers whether it is there. */
export async function saveCopy(
  { drive }: AppRuntime,
  { fileName, fileText, text }: FileContent,
): Promise<boolean> {
  await drive.openTree();
  const storage = drive.tree?.items.items.find(({ isManaged }) => isManaged);
  if (!drive.tree || !storage || text === null) return false;
  const entries = await drive.cache.fs.readCachedEntries(storage.id, "");
  const [, stem = fileName, ending = ""] = /^(.+?)(\.[^.]*)?$/.exec(fileName) ?? [];
  const isTaken = (name: string) => entries?.some((entry) => entry.name === name) ?? false;
  const name = firstFreeName(stem, isTaken, ending);
  const file = new File([fileTextFrom(text, fileText)], name);
  return drive.tree.uploads.upload([file], { containerId: storage.id, path: "" });
}
