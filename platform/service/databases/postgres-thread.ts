import { existsSync } from "node:fs";
import { join } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import type { PGlite } from "@electric-sql/pglite";
import { DatabaseFiles } from "./database-files.ts";

/**
 * Postgres clears all its memory at the start, and by default keeps so much for pages that this takes a second. A
 * transaction may need the rest: one that restores a dump locks all its tables. Of its log it would keep 1 GB for good,
 * and each copy has that too.
 */
const sizes = ["shared_buffers=16MB", "max_wal_size=64MB", "min_wal_size=32MB"];

/** Postgres has read the files, and does not go on with them. */
class Damage extends Error {}

/** What it also ends with, and says nothing of the files. */
const passingTrouble = /no space left|out of memory|too many open files/i;

/**
 * Runs Postgres on the files in the folder that this thread is given. It tells how Postgres greets a client once it is
 * ready. Then each message holds some packets, and is answered with all that Postgres says to them. Null ends it.
 */
export async function runPostgres(): Promise<void> {
  const files = new DatabaseFiles(workerData);
  const noteStart = files.prepare();
  const postgres = await start(files.folder)
    .catch((error) => {
      files.dropSettings(damageOf(error));
      return start(files.folder);
    })
    .catch(async (error) => {
      await files.restore(damageOf(error), async (copy) => (await start(copy)).close());
      return start(files.folder);
    });
  noteStart();

  const answer = async (message: Uint8Array) => {
    const chunks: Uint8Array[] = [];
    const onRawData = (chunk: Uint8Array) => void chunks.push(chunk.slice());
    await postgres.execProtocolRawStream(message, { onRawData });
    parentPort?.postMessage(
      chunks,
      chunks.map(({ buffer }) => buffer as ArrayBuffer),
    );
  };
  parentPort?.on("message", async (message: Uint8Array | null) => {
    if (message) return answer(message);
    await postgres.close();
    process.exit();
  });
  await answer(greeting);
}

/** Throws what is no damage. */
function damageOf(error: unknown): string {
  if (error instanceof Damage) return error.message;
  throw error;
}

async function start(folder: string): Promise<PGlite> {
  // Only this thread has room for it in its memory.
  const { PGlite } = await import("@electric-sql/pglite");
  // It would take the folder for a new one, and write over what is there.
  if (existsSync(folder) && !existsSync(join(folder, "PG_VERSION")))
    throw new Damage("PG_VERSION is missing");
  let complaint = "";
  const onStderr = (line: string) => {
    complaint ||= /\b(?:FATAL|PANIC): .*/.exec(line)?.[0] ?? "";
    return false;
  };
  try {
    const startParams = [...PGlite.defaultStartParams, ...sizes.flatMap((size) => ["-c", size])];
    return await PGlite.create(folder, { startParams, onStderr });
  } catch (error) {
    throw complaint && !passingTrouble.test(complaint) ? new Damage(complaint) : error;
  }
}

/** What a client says first, in version 3.0 of the protocol. */
const greeting = Buffer.from("\0\0\0\x17\0\x03\0\0user\0postgres\0\0", "latin1");
