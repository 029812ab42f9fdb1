import { realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, parse, relative, resolve, sep } from "node:path";
import { Refusal } from "./operations.ts";

/**
 * The files that the agent names for a file field. The user has allowed what their paths say, and what lies there in an
 * unpacked archive may be a link to a key.
 */
export function handedInFiles(paths: string[]): Promise<string[]> {
  const judged = paths.map(async (path) => {
    // Files of a device are named from its user's home, also by the agent's other tools.
    const file = resolve(homedir(), path.replace(/^~\//, ""));
    const stats = await stat(file).catch(() => null);
    if (!stats) throw refusal(`There is no file ${file} on this device`);
    if (!stats.isFile()) throw refusal(`${file} is no file. Of a folder, name the files in it`);
    const target = await realpath(file);
    if (target === (await pathByOwnLinks(file))) return file;
    throw refusal(`${file} is a link to ${target}. If that file is meant, name it by this path`);
  });
  return Promise.all(judged);
}

/**
 * Folders right in "/" and in the home may be links, such as "/home" or "~/Documents" on another disk: the system or its
 * user has made them.
 */
async function pathByOwnLinks(file: string): Promise<string> {
  const home = homedir();
  const top = file.startsWith(home + sep) ? home : parse(file).root;
  const [first = "", ...below] = relative(top, file).split(sep);
  const folder = below.length > 0 ? join(top, first) : top;
  return join(await realpath(folder), relative(folder, file));
}

function refusal(reason: string): Refusal {
  return new Refusal("failed", `Nothing was handed in: ${reason}`);
}
