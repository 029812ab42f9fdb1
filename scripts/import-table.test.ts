import { expect, test } from "vitest";
import { importFaults } from "./import-table.ts";

/**
 * Anything ending in .ts or .tsx counts as present, so a fault in the tables below can come only
 * from the rules.
 */
const exists = (path: string) => /\.tsx?$/.test(path);

test.each([
  ["shared/a/b.ts", 'import { x } from "../../frontend/src/x.ts";', "frontend/src/x.ts"],
  ["shared/a.ts", 'import type { X } from "#frontend/x.ts";', "frontend/src/x.ts"],
  ["shared/a.ts", 'export * from "#platform/service/app.ts";', "platform/service/app.ts"],
  ["shared/a.ts", 'const x = import("#platform/service/app.ts");', "platform/service/app.ts"],
  ["shared/a.ts", 'import { useState } from "react";', "react"],
  ["shared/a.ts", 'import { readFileSync } from "node:fs";', "node:fs"],
  ["frontend/src/a/b.tsx", 'import "#platform/service/app.ts";', "platform/service/app.ts"],
  ["frontend/src/a/b.tsx", 'import "../c/d.tsx";', "frontend/src/c/d.tsx"],
  ["frontend/shell/a.ts", 'import "#platform/desktop/index.ts";', "platform/desktop/index.ts"],
  ["shared/runtime/ground/a.ts", 'import "../files/b.ts";', "shared/runtime/files/b.ts"],
  [
    "shared/runtime/ground/a.ts",
    'import { a } from "../app-runtime.ts";',
    "shared/runtime/app-runtime.ts",
  ],
  ["shared/runtime/files/a.ts", 'import "../platforms/b.ts";', "shared/runtime/platforms/b.ts"],
  ["platform/service/a.ts", 'import "../desktop/contract.ts";', "platform/desktop/contract.ts"],
  ["platform/service/a.ts", 'import "#shared/runtime/a.ts";', "shared/runtime/a.ts"],
])("%s may not: %s", (file, source, target) => {
  expect(importFaults(file, `\n${source}`, exists)).toEqual([
    `${file}:2: may not import ${target}`,
  ]);
});

// Some rows pass by a narrow exception: app-runtime.ts is open to ground/ for `import type` alone,
// and a test file skips its room's rule and falls to the wider one of shared/.
test.each([
  ["shared/a/b.ts", 'import { x } from "../c.ts"; import { y } from "mobx";'],
  ["shared/runtime/ground/a/b.ts", 'import type { AppRuntime } from "../../app-runtime.ts";'],
  ["shared/runtime/ground/a.test.ts", 'import "../files/b.ts"; import "../testing.ts";'],
  ["frontend/src/runtime.ts", 'import "#platform/sync-engine/index.ts";'],
  ["frontend/src/a/b/c.tsx", 'import "../d.ts"; import "#frontend/components/e.tsx";'],
  ["frontend/src/main/a.tsx", 'import "../b/c.tsx";'],
  ["frontend/shell/a.ts", 'import "#platform/desktop/contract.ts"; import "node:fs";'],
  ["platform/service/a.ts", 'import "./b.ts"; import "#shared/types/c.ts";'],
  ["shared/a.test.ts", 'import "#platform/service/testing.ts"; import "node:fs";'],
])("%s may: %s", (file, source) => {
  expect(importFaults(file, source, exists)).toEqual([]);
});

// "./b" becomes shared/b, which shared/ may import, so the check for existence is reached. The
// fault quotes the import as written.
test("asks for the full name of a file", () => {
  expect(importFaults("shared/a.ts", 'import "./b";', exists)).toEqual([
    "shared/a.ts:1: ./b is not the full name of a file",
  ]);
});
