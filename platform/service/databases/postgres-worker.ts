import { existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import { PGlite } from "@electric-sql/pglite";

// A Postgres for one database, whose files lie in the folder that the worker is given. It tells its version once
// it is ready. Then each message is one of the protocol, and is answered with all that Postgres says to it. Null ends it.

const folder: string = workerData;
if (!existsSync(folder)) await makeFiles();
const postgres = await PGlite.create(folder);

parentPort?.on("message", async (message: Uint8Array | null) => {
  if (message) {
    const answer = (await postgres.execProtocolRaw(message)).slice();
    parentPort?.postMessage(answer, [answer.buffer]);
  } else {
    await postgres.close();
    process.exit();
  }
});
const { rows } = await postgres.query<{ server_version: string }>("SHOW server_version");
parentPort?.postMessage(rows[0]?.server_version);

/** They are there whole or not at all: Postgres can't go on with half of them. */
async function makeFiles() {
  const unfinished = `${folder}.new`;
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(dirname(folder), { recursive: true, mode: 0o700 });
  const made = await PGlite.create(unfinished);
  await made.close();
  renameSync(unfinished, folder);
}
