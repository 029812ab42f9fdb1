import { expect, test } from "vitest";
import { testsOf } from "./changed-tests.ts";

test("finds the tests that load a file, also by way of others", () => {
  const tests = testsOf(["scripts/import-table.ts"]);
  expect(tests).toContain("scripts/import-table.test.ts");
  expect(tests).toContain("scripts/changed-tests.test.ts");
  expect(tests).not.toContain("scripts/document-paths.test.ts");
  expect(testsOf(["package.json"])).toBeNull();
});
