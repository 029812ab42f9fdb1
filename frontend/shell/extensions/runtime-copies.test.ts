/*
 * Checks on real files when a copy is kept and when it is made anew. The text of `a.js` tells
 * which: "changed" outlasts a call that reuses the copy, and "original" is back after one that
 * replaces it. The steps build on each other, as each compares with the stamp that the one before
 * has left.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import {
  materializeExtensionRuntimeCopy,
  pruneExtensionRuntimeCopies,
  STAMP_FILE,
} from "./runtime-copies.ts";

test("each partition has a copy of its own, made anew for another package or runtime", async () => {
  const folder = mkdtempSync(join(tmpdir(), "copies-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const sourceDir = join(folder, "bundle");
  mkdirSync(sourceDir);
  writeFileSync(join(sourceDir, "a.js"), "original");
  const root = join(folder, "partition");
  const copy = (id: string, bundleHash = "h1", runtimeVersion = "1") => {
    const targetDir = join(root, id);
    return materializeExtensionRuntimeCopy({ sourceDir, targetDir, bundleHash, runtimeVersion });
  };
  const [first, second] = [await copy("a"), await copy("b")];
  const read = (place: string) => readFileSync(join(place, "a.js"), "utf8");
  writeFileSync(join(first, "a.js"), "changed");
  expect([sourceDir, await copy("a"), second].map(read)).toEqual([
    "original",
    "changed",
    "original",
  ]);

  // From the stamp h1/1, first the version alone differs and then the hash alone, so either must
  // be enough for a new copy.
  for (const [hash, version] of [
    ["h1", "2"],
    ["h2", "2"],
  ] as const) {
    writeFileSync(join(first, "a.js"), "changed");
    expect(read(await copy("a", hash, version))).toBe("original");
  }
  // Hash and version still match the last copy, but a stamp that can't be parsed counts as none.
  writeFileSync(join(first, STAMP_FILE), "{");
  writeFileSync(join(first, "a.js"), "changed");
  expect(read(await copy("a", "h2", "2"))).toBe("original");

  mkdirSync(join(root, "b.tmp-1"));
  await pruneExtensionRuntimeCopies(root, ["a"]);
  expect(readdirSync(root)).toEqual(["a"]);
  await pruneExtensionRuntimeCopies(join(folder, "none"), []);
});
