import { t } from "@lingui/core/macro";
import { lastPathSegment } from "../../../../last-path-segment.ts";
import { firstFreeName, splitName } from "../../../../sync/free-name.ts";
import { selectDirectoryEntries } from "../../../../sync/queries/fs-cache.ts";
import type { ComputerMethods } from "../../../../types/computer-line.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { readRows } from "../../../ground/db/read-rows.ts";
import type { FsPlace } from "../../drive/node-keys.ts";
import type { DriveUploads, UploadAnswer } from "../../drive/uploads/drive-uploads.ts";
import type { FileTarget } from "../../places/file-location.ts";
import { base64OfBytes } from "./base64.ts";

/** A file of this device on its way into the folder of another file. */
export interface AddedFile {
  file: File;
  /** Another one than its own where that was taken. */
  name: string;
  /**
   * Answers whether it is there; a toast tells of one that is not. One that can't reach the service answers once "Retry"
   * has brought it.
   */
  arrival: Promise<boolean>;
}

/** Where a picture can be loaded from that this page has just added, by its folder and name. */
const urls = new Map<string, string>();
/** The pages that show it may still be loading it when it has arrived. */
const urlLastsMs = 60_000;

/**
 * Browsers call every pasted picture so. With a name that others have too, a document that is moved could leave its own
 * behind, and show another one's.
 */
const pastedName = "image";

/** Puts files beside a file. Answers as soon as they have their names. */
export async function addFilesBeside(
  runtime: AppRuntime,
  target: FileTarget,
  files: readonly File[],
): Promise<AddedFile[]> {
  const folder = folderOf(target);
  const taken = await namesIn(runtime, target, folder);
  const isTaken = (name: string) =>
    taken.has(name.toLowerCase()) || urls.has(keyOf(target, folder + name));
  const [documentName] = splitName(lastPathSegment(target.filePath ?? ""));
  const pictureName = `${documentName}-${new Date().toLocaleString("sv").replace(/\D/g, "-")}`;
  return files.map((file) => {
    const [stem, ending] = splitName(file.name);
    const name = firstFreeName(stem === pastedName ? pictureName : stem, isTaken, ending);
    const key = keyOf(target, folder + name);
    const url = URL.createObjectURL(file);
    urls.set(key, url);
    const arrival = send(runtime, target, folder, new File([file], name, { type: file.type }));
    void arrival.then(() => {
      urls.delete(key);
      setTimeout(() => URL.revokeObjectURL(url), urlLastsMs);
    });
    return { file, name, arrival };
  });
}

/** While a file is on its way, only this page has it. */
export function addedFileUrl(target: FileTarget, path: string): string | undefined {
  return urls.get(keyOf(target, path));
}

/** Many disks ignore letter case. */
const keyOf = ({ containerId, computerId }: FileTarget, path: string) =>
  `${containerId ?? computerId}:${path.toLowerCase()}`;

/** With a slash at its end; empty for the root of a container. */
const folderOf = ({ filePath = "" }: FileTarget) =>
  filePath.slice(0, filePath.lastIndexOf("/") + 1);

/** In lower case. */
async function namesIn(
  { computer, db, fs }: AppRuntime,
  { containerId, computerId }: FileTarget,
  folder: string,
): Promise<ReadonlySet<string>> {
  if (containerId) {
    const path = folder.slice(0, -1);
    // What was listed last is better than nothing.
    await fs.loadDirectory(containerId, path).catch(() => {});
    const entries = await readRows(db, selectDirectoryEntries(containerId, path));
    return new Set(entries.map(({ name }) => String(name).toLowerCase()));
  }
  const answer = await computer.deviceRpc<{ name: string }[]>(computerId ?? "", "fs.list", {
    dirPath: folder,
  });
  return new Set(answer.map(({ name }) => name.toLowerCase()));
}

async function send(
  runtime: AppRuntime,
  { containerId, computerId }: FileTarget,
  folder: string,
  file: File,
): Promise<boolean> {
  const { computer, drive, toast } = runtime;
  try {
    if (containerId) {
      await drive.openTree();
      const place = { containerId, path: folder.slice(0, -1) };
      return drive.tree ? await arrivalOf(file, place, drive.tree.uploads) : false;
    }
    const data = base64OfBytes(new Uint8Array(await file.arrayBuffer()));
    const filePath = folder + file.name;
    const { success } = await computer.deviceRpc<ComputerMethods["fs.write"]["result"]>(
      computerId ?? "",
      "fs.write",
      { filePath, data, replaces: null },
    );
    if (!success) throw new Error(`${filePath} is taken`);
    return true;
  } catch {
    const names = file.name;
    toast.error(t`Failed to upload ${names}`);
    return false;
  }
}

function arrivalOf(file: File, place: FsPlace, uploads: DriveUploads): Promise<boolean> {
  return new Promise((resolve) => {
    const onRetry = async (uploading: Promise<UploadAnswer>) => {
      const answer = await uploading;
      if (answer !== "unreached") resolve(answer === "arrived");
    };
    void onRetry(uploads.upload([file], place, { onRetry }));
  });
}
