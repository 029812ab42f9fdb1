import { readFile, realpath } from "node:fs/promises";
import { join, sep } from "node:path";

/**
 * Of an extension's own folder. Rejects for a name, or a link, that leads elsewhere: what it reads reaches its scripts. They
 * hear the same of a file that is missing, or else they would learn what lies on this machine.
 */
export async function readPackaged(folder: string, name: string): Promise<Buffer> {
  try {
    const [own, path] = await Promise.all([realpath(folder), realpath(join(folder, name))]);
    if (path.startsWith(own + sep)) return await readFile(path);
  } catch {}
  throw new Error(`Could not load file: '${name}'.`);
}
