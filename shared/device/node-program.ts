import { existsSync } from "node:fs";
import { findProgram } from "./chromium/find-program.ts";

/**
 * For a program that reads the user's disks. A network disk that no longer answers keeps each thread that has asked it, and
 * Node.js has four. It heeds this only from its start on.
 */
export const manyThreads = { UV_THREADPOOL_SIZE: "32" };

/**
 * The Node.js for a program of ours: the one that runs this one. Homebrew and others give each version a folder, and an
 * update removes that under who runs; the next version is on the PATH then.
 */
export function nodeProgram(): string {
  const { execPath } = process;
  return existsSync(execPath) ? execPath : (findProgram("node") ?? execPath);
}
