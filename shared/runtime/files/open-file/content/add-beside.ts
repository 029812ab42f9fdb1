import { t } from "@lingui/core/macro";
import { firstFreeName } from "../../../../sync/free-name.ts";
import { selectDirectoryEntries } from "../../../../sync/queries/fs-cache.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { readRows } from "../../../ground/db/read-rows.ts";
import { extensionOf } from "../../file-kinds.ts";
import type { FileTarget } from "../../places/file-location.ts";
import { base64OfBytes } from "./base64.ts";

/** A file of this device on its way into the folder of another file. */
export interface AddedFile {
  file: File;
  /** Another one than its own where that was taken. */
  name: string;
  /** Answers whether it is there; a toast tells of one that is not. */
  arrival: Promise<boolean>;
}

/** Where a picture can be loaded from that this page has just added, by its folder and name. */
const urls = new Map<string, string>();
/** The pages that show it may still be loading it when it has arrived. */
const urlLastsMs = 60_000;

/** Puts files beside a file. Answers as soon as they have their names. */
export async function addFilesBeside(
  runtime: AppRuntime,
  target: FileTarget,
  files: readonly File[],
): Promise<AddedFile[]> {
  const folder = folderOf(target);
  const taken = await namesIn(runtime, target, folder);
  const isTaken = (name: string) => taken.has(name) || urls.has(keyOf(target, folder + name));
  return files.map((file) => {
    const extension = extensionOf(file.name);
    const ending = extension && file.name.slice(-extension.length - 1);
    const stem = file.name.slice(0, file.name.length - ending.length);
    const name = firstFreeName(stem, isTaken, ending);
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

const keyOf = ({ containerId, computerId }: FileTarget, path: string) =>
  `${containerId ?? computerId}:${path}`;

/** With a slash at its end; empty for the root of a container. */
const folderOf = ({ filePath = "" }: FileTarget) =>
  filePath.slice(0, filePath.lastIndexOf("/") + 1);

async function namesIn(
  { computer, db, fs }: AppRuntime,
  { containerId, computerId }: FileTarget,
  folder: string,
): Promise<ReadonlySet<unknown>> {
  if (containerId) {
    const path = folder.slice(0, -1);
    // What was listed last is better than nothing.
    await fs.loadDirectory(containerId, path).catch(() => {});
    const entries = await readRows(db, selectDirectoryEntries(containerId, path));
    return new Set(entries.map(({ name }) => name));
  }
  const answer = await computer.deviceRpc<{ name: string }[]>(computerId ?? "", "fs.list", {
    dirPath: folder,
  });
  return new Set(answer.map(({ name }) => name));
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
      return (await drive.tree?.uploads.upload([file], place)) ?? false;
    }
    const data = base64OfBytes(new Uint8Array(await file.arrayBuffer()));
    const filePath = folder + file.name;
    await computer.deviceRpc(computerId ?? "", "fs.write", { filePath, data });
    return true;
  } catch {
    const names = file.name;
    toast.error(t`Failed to upload ${names}`);
    return false;
  }
}
