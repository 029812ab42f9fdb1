/*
 * Searches the project's own files rather than samples, so moving or renaming a file that is named
 * here needs a change here too.
 */
import { expect, test } from "vitest";
import { dependentsOf, testsOf } from "./changed-tests.ts";

test("finds the tests that load a file, also by way of others", () => {
  const tests = testsOf(["scripts/import-table.ts"]);
  expect(tests).toContain("scripts/import-table.test.ts");
  expect(tests).toContain("scripts/changed-tests.test.ts");
  expect(tests).not.toContain("scripts/document-paths.test.ts");
  expect(testsOf(["package.json"])).toBeNull();
  // Besides imports, `testsOf` follows paths that a source writes after `dirname}/`, as tests do
  // that build a program.
  const ofPrograms = testsOf([
    "platform/computer/main.ts",
    "platform/service/databases/old-database-program.ts",
  ]);
  expect(ofPrograms).toContain("platform/computer/main.test.ts");
  expect(ofPrograms).toContain("platform/service/databases/space-databases.test.ts");
});

test("no script loads the settings of the pages, which stand in built files alone", () => {
  const dependents = dependentsOf(["shared/build-settings/build-settings.ts"]);
  // Takes the scripts directly in the folder, without their tests; subfolders are left out.
  const scripts = [...dependents].filter((file) => /^scripts\/[^/]+(?<!\.test)\.ts$/.test(file));
  expect(scripts).toEqual([]);
});
