import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";
import { patienceMs } from "./helpers/patience.ts";

export default defineConfig({
  test: {
    include: ["tests/journeys/**/*.test.ts"],
    // Loading the modules anew for each file takes a worker longer than its imports.
    isolate: false,
    globalSetup: "tests/journeys/setup.ts",
    sequence: { concurrent: true },
    // Six pages keep eight cores busy; with more all take longer.
    maxWorkers: Math.min(3, Math.ceil(availableParallelism() / 3)),
    maxConcurrency: 2,
    // Only a journey that hangs gets this far: each of its waits has an end of its own. On a busy machine a sound one
    // takes ten times as long.
    testTimeout: 400_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: patienceMs, interval: 100 } },
  },
});
