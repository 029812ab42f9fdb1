import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { chmodSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { dirname, join, relative, resolve } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { isServed } from "#shared/device/is-served.ts";
import { Database } from "./database.ts";

/** The system's limit for the path of a socket, in bytes, where it is lowest. Node cuts the rest. */
const maxSocketPath = 103;

const claimEnding = ".claim";

/** Where the files of users lie. */
const filledFolders = [
  ...["computers", "databases", "files", "releases"],
  ...["repositories", "trash", "unfinished"],
];

/** Opens the database in a folder that no other service uses, and keeps others out from then on. */
export async function openDataFolder(folder: string): Promise<Database> {
  await claim(folder);
  for (const name of filledFolders) closeToOthers(join(folder, name));
  attempt(() => endPackageOfProgram(folder));
  const file = join(folder, "service.db");
  // A killed service leaves the library's lock behind, and with it every statement fails.
  rmSync(`${file}.lock`, { recursive: true, force: true });
  try {
    const letOthersWrite = keepOthersFromWriting(file);
    const database = new Database(file);
    // The claim must outlast the use of the file, so this goes before its own removal.
    process.prependOnceListener("exit", () => {
      database.close();
      letOthersWrite();
    });
    return database;
  } catch (error) {
    throw new Error(`The database ${file} cannot be opened: ${(error as Error).message}.`);
  }
}

/** The data folder itself may be open to other users of the machine, if it was made by hand or by systemd. */
function closeToOthers(folder: string) {
  try {
    mkdirSync(folder, { recursive: true });
    chmodSync(folder, 0o700);
  } catch {
    // It may lie on a disk that is away, or knows no permissions.
  }
}

/**
 * npm and Node.js go by the nearest `package.json` above a folder. Without one here that would be the program's own, in whose
 * checkout the data folder mostly lies: agents would change it, and their scripts would run by its settings.
 */
function endPackageOfProgram(folder: string) {
  const file = join(folder, "package.json");
  const isWithinCheckout = !relative("", folder).startsWith("..");
  if (isWithinCheckout && !existsSync(file)) replaceFile(file, '{ "private": true }\n');
}

/**
 * The library's lock means nothing to other programs. One that only looks at the file would take it for
 * unused, and on leaving delete the log with all that is written from then on. Where SQLite wants to keep the
 * memory that it shares among processes there is a folder, so they can read the file and nothing else.
 */
function keepOthersFromWriting(file: string): () => void {
  const sharedMemory = `${file}-shm`;
  const clear = () => rmSync(sharedMemory, { recursive: true, force: true });
  clear();
  mkdirSync(sharedMemory);
  return clear;
}

/**
 * A claim is a socket that this process listens on: whatever ends the process ends the claim too.
 * Each service looks for others only when its own claim can be seen. So of two that start at the
 * same moment at least one gives up, perhaps both.
 */
async function claim(folder: string) {
  const path = claimPath(folder);
  try {
    makeFolder(resolve(folder));
    // A socket file exists a moment before it answers, and would pass for a dead one.
    const unfinishedPath = path.slice(0, -claimEnding.length);
    await once(createServer((socket) => socket.destroy()).listen(unfinishedPath), "listening");
    renameSync(unfinishedPath, path);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    throw new Error(
      `The data folder ${folder} is not writable (${code}); SERVICE_DATA sets another.`,
    );
  }
  process.once("exit", () => rmSync(path, { force: true }));

  for (const name of readdirSync(folder)) {
    const other = join(dirname(path), name);
    if (!name.endsWith(claimEnding) || other === path) continue;
    if (await isServed(other)) {
      throw new Error(`The data folder ${folder} is in use by another running service.`);
    }
    // Names never come again, so this cannot be the claim of a service that has just started.
    rmSync(other, { force: true });
  }
}

/** Node.js 20 tries for ever to make a folder and its parents where the system knows of none, as in /proc. */
function makeFolder(folder: string) {
  if (existsSync(folder)) return;
  makeFolder(dirname(folder));
  try {
    // The database holds what signs its users in.
    mkdirSync(folder, 0o700);
  } catch (error) {
    // Another service may start in the same place.
    if (!existsSync(folder)) throw error;
  }
}

function claimPath(folder: string): string {
  const name = randomBytes(8).toString("hex") + claimEnding;
  const absolute = join(resolve(folder), name);
  const fromHere = relative("", absolute);
  const path = fromHere.length < absolute.length ? fromHere : absolute;
  if (Buffer.byteLength(path) > maxSocketPath) {
    throw new Error(
      `The path of the data folder ${folder} is too long; SERVICE_DATA sets another.`,
    );
  }
  return path;
}
