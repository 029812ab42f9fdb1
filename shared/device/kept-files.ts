import type { StdioOptions } from "node:child_process";
import { openSync } from "node:fs";

type Stream = "pipe" | "ignore" | "ipc";

const kept = new Set<number>();
let nothing: number | undefined;

/**
 * A library has opened this file in such a way that every program would inherit it. From now on it is kept from those
 * whose streams are `ownStreams`. The answer ends that, before the file is closed.
 */
export function keepFromPrograms(file: number): () => void {
  kept.add(file);
  return () => void kept.delete(file);
}

/** The streams of a program that is started, which finds nothing in the place of files that are kept from it. */
export function ownStreams(...streams: Stream[]): StdioOptions {
  const files = [...kept].filter((file) => file >= streams.length);
  if (files.length === 0) return streams;
  nothing ??= openSync("/dev/null", "r+");
  // The system leaves alone what is ignored beyond the first three.
  const length = Math.max(...files) + 1;
  return Array.from({ length }, (_, file) => {
    return streams[file] ?? (kept.has(file) ? nothing : "ignore");
  });
}
