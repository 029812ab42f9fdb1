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
    maxWorkers: 3,
    maxConcurrency: 2,
    // Only a journey that hangs gets this far; on a busy machine a sound one takes four times as long.
    testTimeout: 180_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: patienceMs } },
  },
});
