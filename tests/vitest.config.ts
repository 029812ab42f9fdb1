import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["tests/journeys/**/*.test.ts"],
    globalSetup: "tests/journeys/setup.ts",
    sequence: { concurrent: true },
    // Eight pages keep eight cores busy; more only make each other wait.
    maxWorkers: 4,
    maxConcurrency: 2,
    testTimeout: 20_000,
    hookTimeout: 20_000,
  },
});
