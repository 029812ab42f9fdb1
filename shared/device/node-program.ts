import { existsSync } from "node:fs";
import { findProgram } from "./chromium/find-program.ts";

/**
 * The Node.js for a program of ours: the one that runs this one. Homebrew and others give each version a folder, and an
 * update removes that under who runs; the next version is on the PATH then.
 */
export function nodeProgram(): string {
  const { execPath } = process;
  return existsSync(execPath) ? execPath : (findProgram("node") ?? execPath);
}
