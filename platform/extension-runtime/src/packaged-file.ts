import { readFile, realpath } from "node:fs/promises";
import { join, sep } from "node:path";

/** Of an extension's own folder. Rejects for a name, or a link, that leads elsewhere: what it reads reaches its scripts. */
export async function readPackaged(folder: string, name: string): Promise<Buffer> {
  const [own, path] = await Promise.all([realpath(folder), realpath(join(folder, name))]);
  if (!path.startsWith(own + sep)) throw new Error(`Could not load file: '${name}'.`);
  return readFile(path);
}
