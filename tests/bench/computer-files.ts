/*
 * Compares how long 100 small requests take with and without a file of 50 MB being read through
 * the service at the same time. A real computer program is started as a process of its own, with a
 * home folder that holds the file. Each round times the requests alone, then starts the read and
 * times them again.
 */
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { registerDevice } from "#platform/service/computers/testing.ts";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { computerTokenVariable } from "#shared/types/computer-line.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const fileBytes = 50_000_000;
const requests = 100;
const rounds = 5;

/** How much longer small requests take while a large file is read from a computer. */
export async function measureComputerFiles({
  url,
  data,
}: {
  url: string;
  data: string;
}): Promise<Figure[]> {
  const user = await signIn(url, "reader");
  const { id, machineToken } = await registerDevice(url, user);
  const home = join(data, "device");
  mkdirSync(home);
  writeFileSync(join(home, "film"), randomBytes(fileBytes));
  const args = ["dist/computer.js", "--service", url, "--computer", id, "--home", home];
  // The token goes through the environment, which keeps it out of the program's arguments.
  const env = { ...process.env, [computerTokenVariable]: machineToken };
  const program = spawn(process.execPath, args, { env, stdio: ["pipe", "ignore", "inherit"] });
  const route = `/spaces/${user.spaceId}/computers/${id}/rpc`;
  const call = { method: "fs.stat", params: { filePath: "film" } };
  // The service answers 503 until the program has connected, so a small call is repeated until the
  // status is another one.
  while ((await ask(url, `POST ${route}`, call, user.token)).status === 503) {
    await new Promise((resolve) => setTimeout(resolve, 100));
  }

  const readFile = async () => {
    const answer = await fetch(url + route, {
      method: "POST",
      headers: { Authorization: `Bearer ${user.token}` },
      body: JSON.stringify({ ...call, method: "fs.read" }),
    });
    let length = 0;
    // Chunks are counted and dropped, so the whole file is never held here.
    for await (const chunk of answer.body ?? []) length += chunk.length;
    // An error or a broken read has a short body. Without this check it would look like a very
    // light load.
    if (length < fileBytes) throw new Error(`Only ${length} bytes have come.`);
  };
  const askOften = async () => {
    const startedAt = performance.now();
    for (let count = 0; count < requests; count++) await ask(url, "GET /dev/inbox");
    return performance.now() - startedAt;
  };

  const ratios: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const alone = await askOften();
    // Deliberately not awaited yet: the read has to run while the requests below are timed.
    const reading = readFile();
    // 200 ms alone and 300 ms during the read give 1.5.
    ratios.push((await askOften()) / alone);
    // Waits for the rest of the file, so that the next round's time alone is not disturbed by it,
    // and lets a failed read end the benchmark.
    await reading;
  }
  program.kill();
  const name = `${requests} requests while a computer's file is read`;
  return [{ name, value: median(ratios), limit: 2, unit: " ×" }];
}
