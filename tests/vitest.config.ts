import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["tests/journeys/**/*.test.ts"],
    globalSetup: "tests/journeys/setup.ts",
    sequence: { concurrent: true },
    // Eight pages keep eight cores busy; more only make each other wait.
    maxWorkers: 4,
    maxConcurrency: 2,
    // Only a journey that hangs gets this far; on a busy machine a sound one takes four times as long.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
