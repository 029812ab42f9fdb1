/*
 * Each row holds the lines of an ignore file, paths they must ignore and paths they must keep.
 */
import { expect, test } from "vitest";
import { IgnorePatterns } from "./ignore-patterns.ts";

test.each([
  ["logs/", ["logs/today.txt", "a/logs/b/c"], ["logs", "a/logs"]],
  ["/docs", ["docs", "/docs/a.md"], ["src/docs", "docs2"]],
  ["*.log\r\n!keep.log", ["a/b/c.log"], ["keep.log", "c_log"]],
  ["[a]\n# b\n\n/", ["[a]"], ["a", "# b"]],
  ["/a/**/z?", ["a/z1", "a/b/c/z1"], ["a/z/1", "b/a/z1"]],
  ["**/tmp\nout/**", ["tmp", "a/tmp/b", "out/a/b"], ["attmp", "a/layout"]],
  ["*a*b*c", ["xaybzc", "d/abc/e"], ["acb", "a/b/c"]],
  ["/a/*/**/b*d/**/c", ["a/x/bd/c", "a/x/y/bed/z/c"], ["a/bd/c", "a/x/b/d/c"]],
  [`${"*a".repeat(2000)}*b\n${"**/a*/".repeat(50)}b`, [], ["a".repeat(200), "a/".repeat(100)]],
  ["**/#a#\n**/!b", ["#a#", "x/#a#", "!b"], ["a", "b"]],
  ["a", ["a/b\nc"], ["b\na"]],
  ["!out", ["x/build/y", "dist"], ["out/y", "Dist"]],
])("the lines %j", (lines, ignored, kept) => {
  // Each path is asked about as a file, so "logs/" spares a file named "logs" but takes
  // "logs/today.txt".
  const patterns = IgnorePatterns.create(lines);
  // A missed path would be absent here, and one wrongly ignored would be extra.
  expect([...ignored, ...kept].filter((path) => patterns.ignores(path, false))).toEqual(ignored);
});
