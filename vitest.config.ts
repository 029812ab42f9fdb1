import { join } from "node:path";
import { defineConfig } from "vitest/config";
import { defineBuildSettings } from "./scripts/vite/build-settings.ts";
import { decorators } from "./scripts/vite/decorators.ts";
import { messageCatalogs, messageMacros } from "./scripts/vite/messages.ts";
import { TestOrder } from "./tests/helpers/test-order.ts";

// Newer versions of Node.js have these parts of a page, by which the client would take each test for one.
const ofPages = ["--no-experimental-global-navigator", "--no-experimental-webstorage"];

export default defineConfig({
  // The number of a build would make the modules of the last run useless with each commit.
  define: { ...defineBuildSettings(), "import.meta.env.BUILD_NUMBER": '"1"' },
  plugins: [messageMacros(), messageCatalogs(), decorators()],
  test: {
    // The files of a worker share their modules: loading all stores anew for each file would cost
    // more than the tests. So a test puts back what it changes in a module.
    isolate: false,
    execArgv: ofPages.filter((option) => process.allowedNodeEnvironmentFlags.has(option)),
    // What a run has made of the modules serves the next one: that takes longer than the tests of a few files.
    experimental: { fsModuleCache: true },
    // Some start programs, and a busy machine takes its time.
    testTimeout: 30_000,
    hookTimeout: 30_000,
    expect: { poll: { timeout: 10_000, interval: 10 } },
    sequence: { sequencer: TestOrder },
    env: { GIT_CONFIG_GLOBAL: join(import.meta.dirname, "tests/helpers/git-settings") },
    globalSetup: "tests/helpers/first-start.ts",
    setupFiles: [
      "tests/helpers/settle-imports.ts",
      "tests/helpers/patient-waits.ts",
      "tests/helpers/own-document.ts",
    ],
    include: ["{frontend,shared,platform,scripts}/**/*.test.{ts,tsx}"],
  },
});
