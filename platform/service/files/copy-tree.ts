import { copyFile, lstat, mkdir, readdir, readlink, symlink } from "node:fs/promises";
import { join } from "node:path";

/** More would keep everybody else from the disk for as long as it takes. */
const atOnce = 16;

type Copy = [from: string, to: string, kind: Pick<Awaited<ReturnType<typeof lstat>>, Kind>];
type Kind = "isDirectory" | "isFile" | "isSymbolicLink";

/**
 * Copies a file, or a folder with all below it, several times as fast as Node.js by itself. Links stay as they are, and
 * what is none of these is left out.
 */
export async function copyTree(from: string, to: string): Promise<void> {
  const waiting: Copy[] = [[from, to, await lstat(from)]];
  const copy = async ([source, target, kind]: Copy) => {
    if (kind.isSymbolicLink()) return symlink(await readlink(source), target);
    if (kind.isFile()) return copyFile(source, target);
    // To open a pipe would wait for whoever writes to it.
    if (!kind.isDirectory()) return;
    await mkdir(target);
    for (const entry of await readdir(source, { withFileTypes: true })) {
      waiting.push([join(source, entry.name), join(target, entry.name), entry]);
    }
  };
  let running = 0;
  await new Promise<void>((resolve, reject) => {
    const goOn = () => {
      while (running < atOnce && waiting.length > 0) {
        running++;
        copy(waiting.pop() as Copy).then(() => {
          running--;
          goOn();
        }, reject);
      }
      if (running === 0) resolve();
    };
    goOn();
  });
}
