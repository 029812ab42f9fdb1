import { cpSync, existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { parentPort, workerData } from "node:worker_threads";

/** The files of an empty database, which the build leaves beside this program: Postgres takes seconds to make them. */
const emptyDatabase = join(import.meta.dirname, "empty-database");

/**
 * Postgres clears all its memory at the start. By default it has so much that this takes a second. Each connection counts
 * for some of the locks, of which one transaction needs several for each table that it makes or drops.
 */
const memory = ["shared_buffers=16MB", "max_connections=10", "max_locks_per_transaction=640"];

/**
 * Runs Postgres on the files in the folder that this thread is given. It tells how Postgres greets a client once it is
 * ready. Then each message holds some packets, and is answered with all that Postgres says to them. Null ends it.
 */
export async function runPostgres(): Promise<void> {
  // Only this thread has room for it in its memory.
  const { PGlite } = await import("@electric-sql/pglite");
  const folder: string = workerData;
  // Postgres can't go on with half of its files.
  const unfinishedMark = `${folder}.unfinished`;
  if (existsSync(unfinishedMark)) rmSync(folder, { recursive: true, force: true });
  if (!existsSync(folder)) {
    mkdirSync(dirname(folder), { recursive: true, mode: 0o700 });
    writeFileSync(unfinishedMark, "");
    if (existsSync(emptyDatabase)) cpSync(emptyDatabase, folder, { recursive: true });
  }
  const startParams = [...PGlite.defaultStartParams, ...memory.flatMap((each) => ["-c", each])];
  const postgres = await PGlite.create(folder, { startParams });
  rmSync(unfinishedMark, { force: true });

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
  await answer(start);
}

/** What a client says first, in version 3.0 of the protocol. */
const start = Buffer.from("\0\0\0\x17\0\x03\0\0user\0postgres\0\0", "latin1");
