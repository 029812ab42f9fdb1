/*
 * Runs the three searches for unused code on small maps from path to text, so that each expected
 * list follows from the sample strings alone.
 */
import { expect, test } from "vitest";
import { unreadExports, unreadFiles, unreadPackages } from "./unread-files.ts";

test("finds the code that no other file names", () => {
  // The path in a script, the import and the quoted "entry" each count as naming a file; tests and
  // declaration files are passed over without being named.
  const texts = {
    "package.json": '"scripts": { "try": "node --import tsx scripts/try.ts" }',
    "scripts/try.ts": 'import "#shared/read.ts"; build(["entry"]);',
    "shared/read.ts": "",
    "shared/entry.ts": "",
    "shared/read.test.ts": "",
    "shared/names.d.ts": "",
    "shared/left-over.tsx": "// left-over.tsx is named by itself alone",
  };
  expect(unreadFiles(new Map(Object.entries(texts)))).toEqual(["shared/left-over.tsx"]);
});

test("finds the packages that no file imports", () => {
  const names = [
    "drawn",
    "@types/drawn",
    "@types/kit__core",
    "@kit/core",
    "@kit/left",
    "tsx",
    "left",
  ];
  const texts = {
    "package.json": JSON.stringify({
      dependencies: Object.fromEntries(names.map((name) => [name, "1"])),
    }),
    "shared/a.ts": 'import { draw } from "drawn/lines"; const core = import("@kit/core"); // left',
  };
  expect(unreadPackages(new Map(Object.entries(texts)))).toEqual(["@kit/left", "left"]);
});

test("finds the exports that nothing names again", () => {
  // Own is kept by its use within its own type. Case matters, so left and Left are two words, each
  // found once.
  const texts = {
    "shared/a.ts": "export const read = 1;\nexport function left() {}\nexport type Own = Own[];",
    "shared/b.ts": "export abstract class Left {}\nread;",
  };
  expect(unreadExports(new Map(Object.entries(texts)))).toEqual([
    "shared/a.ts: nothing uses left",
    "shared/b.ts: nothing uses Left",
  ]);
});
