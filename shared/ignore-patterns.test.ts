import { expect, test } from "vitest";
import { IgnorePatterns } from "./ignore-patterns.ts";

test.each([
  ["logs/", ["logs/today.txt", "a/logs/b/c"], ["logs", "a/logs"]],
  ["/docs", ["docs", "/docs/a.md"], ["src/docs", "docs2"]],
  ["*.log\r\n!keep.log", ["a/b/c.log"], ["keep.log", "c_log"]],
  ["[a]\n# b\n\n/", ["[a]"], ["a", "# b"]],
  ["/a/**/z?", ["a/z1", "a/b/c/z1"], ["a/z/1", "b/a/z1"]],
  ["a", ["a/b\nc"], ["b\na"]],
  ["!out", ["x/build/y", "dist"], ["out/y", "Dist"]],
])("the lines %j", (lines, ignored, kept) => {
  const patterns = IgnorePatterns.create(lines);
  expect([...ignored, ...kept].filter((path) => patterns.ignores(path, false))).toEqual(ignored);
});
