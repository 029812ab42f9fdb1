import { expect, test } from "vitest";
import { isOutdated } from "./board.ts";

test.each([
  ["an older build that was loaded last", { build: 1, loadedAt: 2 }, true],
  ["a page of before builds had numbers", { loadedAt: 2 }, true],
  ["a newer build that was loaded first", { build: 3, loadedAt: 0 }, false],
  ["the same build, loaded first", { build: 2, loadedAt: 0 }, true],
  ["an older build with the same tables", { schema: "new", build: 1, loadedAt: 0 }, false],
])("beside a page of build 2, %s gives the file up or keeps it", (_, host, isOld) => {
  const beside = { schema: "new", build: 2, loadedAt: 1 };
  expect(isOutdated({ schema: "old", ...host }, beside)).toBe(isOld);
});
