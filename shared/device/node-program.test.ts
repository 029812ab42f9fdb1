import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { nodeProgram } from "./node-program.ts";

test("programs start by the Node.js of this one, and by that of the PATH once it is gone", () => {
  const { execPath } = process;
  const folder = mkdtempSync(join(tmpdir(), "node-"));
  onTestFinished(() => {
    process.execPath = execPath;
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const next = join(folder, "node");
  writeFileSync(next, "");
  chmodSync(next, 0o755);
  vi.stubEnv("PATH", `/nowhere:${folder}`);
  expect(nodeProgram()).toBe(execPath);
  process.execPath = "/nowhere/node";
  expect(nodeProgram()).toBe(next);
  rmSync(next);
  expect(nodeProgram()).toBe("/nowhere/node");
});
