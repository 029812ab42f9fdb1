import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { ThreadFiles } from "../thread-files/thread-files.ts";
import { fileNotFound } from "./not-found.ts";
import { type OpenFile, openDiskFile, openStoredFile } from "./open-file.ts";

/** Opens a file of a container. The uploads of a space lie in one that bears the space's id. */
export async function openSpaceFile(
  { clock, database, files }: ServiceParts,
  spaceId: string,
  containerId: string,
  path: string,
): Promise<OpenFile> {
  if (containerId !== spaceId) return openDiskFile(files.fileAt(spaceId, containerId, path));
  const upload = new ThreadFiles(database, clock).read(spaceId, path);
  if (!upload) throw new Refusal(404, fileNotFound);
  return openStoredFile(upload);
}
