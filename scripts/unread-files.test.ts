import { expect, test } from "vitest";
import { unreadFiles } from "./unread-files.ts";

test("finds the code that no other file names", () => {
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
