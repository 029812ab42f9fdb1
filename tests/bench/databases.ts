/*
 * Measures the time from connecting to a database until its first answer, when its process had
 * ended before, and the memory it takes with one client. Each round connects, finds the server
 * process through the backend's pid, disconnects, and advances the service's manual clock until
 * that process is gone, so that the next round starts without it. The process data comes from
 * /proc, which ties this to Linux.
 */
import { readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import pg from "pg";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { startTestService } from "#platform/service/testing.ts";
import { postgresScript } from "../helpers/programs.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const rounds = 7;

/** What an app waits for its database after a pause, and what that costs meanwhile. */
export async function measureDatabases(): Promise<Figure[]> {
  const options = { postgresScript: await postgresScript(), timers: "manual" } as const;
  const service = await startTestService(options);
  try {
    const { spaceId, token } = await signIn(service.url, "anna");
    const route = `POST /spaces/${spaceId}/databases`;
    const { id } = (await ask(service.url, route, { name: "shop" }, token)).body;
    const renewal = `${route}/${id}/credentials/regenerate`;
    const { dbUri } = (await ask(service.url, renewal, null, token)).body;
    const times: number[] = [];
    let memory = 0;
    // Rounds 0 to 7 leave seven times for the median.
    for (let round = 0; round <= rounds; round++) {
      const startedAt = performance.now();
      const client = new pg.Client(dbUri);
      await client.connect();
      const { rows } = await client.query("SELECT pg_backend_pid() AS pid");
      // The first time makes its files.
      if (round > 0) times.push(performance.now() - startedAt);
      // PostgreSQL gives each connection a child process of its main one. This has to be read
      // before the client leaves, as the child ends with it.
      const postgres = parentOf(rows[0].pid);
      // Overwritten in each round: the figure is that of the last.
      memory = memoryOf(postgres);
      await client.end();
      while (isRunning(postgres)) {
        // Only the service's clock jumps by a minute; the 50 ms are real, for the process to end
        // in.
        service.clock.advance(60_000);
        await wait(50);
      }
    }
    return [
      {
        name: "The first answer of a database after a pause",
        value: median(times),
        limit: 500,
        unit: " ms",
      },
      { name: "Memory of a database with one client", value: memory, limit: 60, unit: " MB" },
    ];
  } finally {
    await service.close();
  }
}

function parentOf(pid: number): number {
  return Number(/^PPid:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]);
}

/** Of a process and its children, each with its part of what they share. */
function memoryOf(pid: number): number {
  // Lists the direct children only, as pids with spaces between them.
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8").match(/\d+/g) ?? [];
  const parts = [pid, ...children].map((each) => {
    const text = readFileSync(`/proc/${each}/smaps_rollup`, "utf8");
    // The file counts in kB, so 45000 becomes 45 MB.
    return Number(/^Pss:\s*(\d+)/m.exec(text)?.[1]) / 1000;
  });
  return parts.reduce((sum, part) => sum + part);
}

function isRunning(pid: number): boolean {
  try {
    // Signal 0 sends nothing and only checks for the process; kill throws when there is none.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
