import fs, { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { replaceFile } from "./flushed-files.ts";

test("a file has its old content until the disk has the new one", () => {
  const folder = mkdtempSync(join(tmpdir(), "flushed-"));
  const file = join(folder, "file");
  writeFileSync(file, "old");
  const states: string[] = [];
  const flushed = vi.spyOn(fs, "fsyncSync").mockImplementation(() => {
    states.push(readFileSync(file, "utf8"), readFileSync(`${file}.tmp`, "utf8"));
  });
  onTestFinished(() => {
    flushed.mockRestore();
    rmSync(folder, { recursive: true });
  });
  replaceFile(file, "new");
  expect(states).toEqual(["old", "new"]);
  expect([readdirSync(folder), readFileSync(file, "utf8")]).toEqual([["file"], "new"]);
});
