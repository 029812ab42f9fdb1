/*
 * Times the start of one test service, then runs the same Vitest config as a child process with 1
 * copy and with 20. The second figure is a ratio of the two runs, so it includes what Vitest
 * itself needs to start.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { startTestService } from "#platform/service/testing.ts";
import type { Figure } from "./bench.ts";

/** How the test run grows with the project. */
export async function measureTests(): Promise<Figure[]> {
  // The first one of a process makes the tables for all.
  await (await startTestService()).close();
  const serviceStart = await timed(startTestService);
  await serviceStart.result.close();
  const one = await timed(() => runCopies(1));
  const twenty = await timed(() => runCopies(20));
  return [
    { name: "Start of a test's service", value: serviceStart.ms, limit: 100, unit: " ms" },
    { name: "20 copies of a journey to one", value: twenty.ms / one.ms, limit: 5 },
  ];
}

async function timed<Result>(run: () => Promise<Result>) {
  const startedAt = performance.now();
  const result = await run();
  return { result, ms: performance.now() - startedAt };
}

/**
 * A run that fails rejects here and ends the measurement, so it can't count as a quick one.
 */
function runCopies(copies: number) {
  const args = ["run", "--config", "tests/bench/copies/vitest.config.ts"];
  return promisify(execFile)("vitest", args, {
    env: { ...process.env, JOURNEY_COPIES: String(copies) },
  });
}
