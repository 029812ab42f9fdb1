import {
  copyFile,
  lstat,
  lutimes,
  mkdir,
  readdir,
  readlink,
  symlink,
  utimes,
} from "node:fs/promises";
import { join } from "node:path";

/** More would keep everybody else from the disk for as long as it takes. */
const atOnce = 16;

type Copy = [from: string, to: string];

/**
 * Copies a file, or a folder with all below it, several times as fast as Node.js by itself. Dates stay, and links are as
 * they were. What is none of these is left out.
 */
export async function copyTree(from: string, to: string): Promise<void> {
  const waiting: Copy[] = [[from, to]];
  const folders: [place: string, modifiedAt: Date][] = [];
  const copy = async ([source, target]: Copy) => {
    const found = await lstat(source);
    if (found.isSymbolicLink()) {
      await symlink(await readlink(source), target);
      await lutimes(target, found.atime, found.mtime);
    } else if (found.isFile()) {
      await copyFile(source, target);
      await utimes(target, found.atime, found.mtime);
    }
    // To open a pipe would wait for whoever writes to it.
    if (!found.isDirectory()) return;
    await mkdir(target);
    folders.push([target, found.mtime]);
    for (const name of await readdir(source)) {
      waiting.push([join(source, name), join(target, name)]);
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
  // What comes into a folder changes its date.
  for (const [place, modifiedAt] of folders) await utimes(place, new Date(), modifiedAt);
}
