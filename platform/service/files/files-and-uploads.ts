import type { FileContentChange } from "#shared/types/realtime.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { ThreadFiles } from "../thread-files/thread-files.ts";
import { fileNotFound } from "./not-found.ts";
import { type OpenFile, openDiskFile, openStoredFile } from "./open-file.ts";

/** A file of a space. The uploads lie in a container that bears the space's id, and has no folder. */
interface Address {
  spaceId: string;
  containerId: string;
  path: string;
}

export async function openSpaceFile(
  { clock, database, deviceFolders, files }: ServiceParts,
  { spaceId, containerId, path }: Address,
): Promise<OpenFile> {
  const folder = deviceFolders.find(spaceId, containerId);
  if (folder) return deviceFolders.open(folder, path);
  if (containerId !== spaceId) return openDiskFile(files.fileAt(spaceId, containerId, path));
  const upload = new ThreadFiles(database, clock).read(spaceId, path);
  if (!upload) throw new Refusal(404, fileNotFound);
  return openStoredFile(upload);
}

/** A new file gets the folders above it. An upload is only ever changed. */
export async function writeSpaceText(
  { broadcasts, clock, database, deviceFolders, files }: ServiceParts,
  { spaceId, containerId, path }: Address,
  text: string,
): Promise<void> {
  const folder = deviceFolders.find(spaceId, containerId);
  if (folder) return deviceFolders.write(folder, path, text);
  if (containerId !== spaceId) {
    files.writeText(spaceId, containerId, path, text);
    return;
  }
  if (!new ThreadFiles(database, clock).change(spaceId, path, Buffer.from(text))) {
    throw new Refusal(404, "There is no such file among the uploads.");
  }
  const change: FileContentChange = { containerId, path };
  broadcasts.push(spaceId, "file:content-changed", change);
}
