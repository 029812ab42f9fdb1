import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { type UnzipFileInfo, unzipSync } from "fflate";
import { safeOutputPath } from "./safe-output-path.ts";

const maxUnpackedBytes = 2 ** 30;

/** So much is in memory at once. */
const batchBytes = 2 ** 20;

/** A file of the archive as it is packed; the names of folders end in "/". */
function listArchive(archive: Uint8Array): UnzipFileInfo[] {
  const files: UnzipFileInfo[] = [];
  unzipSync(archive, { filter: (file) => files.push(file) < 0 });
  return files;
}

export function readArchiveFile(archive: Uint8Array, name: string): Uint8Array | undefined {
  return unzipSync(archive, { filter: (file) => file.name === name })[name];
}

/** Writes all files below a folder, or none when one would land elsewhere. */
export async function unpackArchive(archive: Uint8Array, folder: string) {
  const files = listArchive(archive);
  for (const { name } of files) safeOutputPath(folder, name);
  const size = files.reduce((sum, { originalSize }) => sum + originalSize, 0);
  if (size > maxUnpackedBytes) throw new Error("The extension is too large.");
  while (files.length > 0) {
    const batch = new Set<string>();
    for (let bytes = 0; files[0] && (batch.size === 0 || bytes < batchBytes); ) {
      const { name, originalSize } = files.shift() as UnzipFileInfo;
      batch.add(name);
      bytes += originalSize;
    }
    const contents = unzipSync(archive, { filter: ({ name }) => batch.has(name) });
    for (const [name, content] of Object.entries(contents)) {
      const path = safeOutputPath(folder, name);
      await mkdir(name.endsWith("/") ? path : dirname(path), { recursive: true });
      if (!name.endsWith("/")) await writeFile(path, content);
    }
  }
}
