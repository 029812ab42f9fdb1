import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { ownStreams } from "./kept-files.ts";
import { endGroup, graceMs, guardGroup } from "./process-guard.ts";

export interface ProcessOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  input?: string;
  /** Of `stdout`; "latin1" keeps each byte of what is no text. */
  encoding?: BufferEncoding;
  timeoutMs: number;
  /** Ends the program before its time. */
  signal?: AbortSignal;
  /** What each stream holds at most; `stderr` says when one was cut. */
  maxBytes?: number;
}

export interface ProcessResult {
  stdout: string;
  stderr: string;
  /** 127 when the program could not be started, 124 when it was ended. */
  exitCode: number;
  timedOut: boolean;
}

/**
 * Runs a program without a shell and waits until it and its children are done, or have been ended. It ends with this
 * process at the latest, also when that is killed. Never rejects.
 */
export function runProcess(
  program: string,
  args: readonly string[],
  {
    cwd,
    env,
    input,
    encoding,
    timeoutMs,
    signal,
    maxBytes = Number.POSITIVE_INFINITY,
  }: ProcessOptions,
): Promise<ProcessResult> {
  return new Promise((resolve) => {
    const refuse = (error: Error) =>
      resolve({
        stdout: "",
        stderr: `${program} could not be started: ${error.message}`,
        exitCode: 127,
        timedOut: false,
      });
    let child: ChildProcessWithoutNullStreams;
    try {
      // The leader of a group is ended with all that it has started.
      const stdio = ownStreams("pipe", "pipe", "pipe");
      const options = { cwd, env, detached: true, stdio };
      child = spawn(program, args, options) as ChildProcessWithoutNullStreams;
    } catch (error) {
      // An argument has a zero byte, or is too long.
      return refuse(error as Error);
    }
    const { pid } = child;
    if (!pid) return child.once("error", refuse);

    const release = guardGroup(pid);
    const stdout = collect(child.stdout, maxBytes, encoding);
    const stderr = collect(child.stderr, maxBytes);
    // It may end without having read all of it.
    child.stdin.on("error", () => {});
    child.stdin.end(input);

    let cause: "timeout" | "abort" | null = null;
    let killTimer: NodeJS.Timeout | undefined;
    const answer = (code: number | null) => {
      child.off("close", answer);
      clearTimeout(timer);
      clearTimeout(killTimer);
      signal?.removeEventListener("abort", abort);
      // A child may have closed its streams and live on.
      if (cause) endGroup(pid, "SIGKILL");
      release();
      const timedOut = cause === "timeout";
      const notes = [
        stderr.text(),
        stdout.isCut || stderr.isCut ? `truncated after ${maxBytes} bytes` : "",
        timedOut ? `${program} was ended after ${timeoutMs / 1000} s.` : "",
      ];
      resolve({
        stdout: stdout.text(),
        stderr: notes.filter(Boolean).join("\n"),
        exitCode: cause ? 124 : (code ?? 124),
        timedOut,
      });
      stdout.drop();
      stderr.drop();
    };
    child.once("close", answer);

    const end = (why: "timeout" | "abort") => {
      if (cause) return;
      cause = why;
      endGroup(pid, "SIGTERM");
      // What has left the group lives on, and may hold the output open for days.
      killTimer = setTimeout(answer, graceMs, null);
    };
    const abort = () => end("abort");
    const timer = setTimeout(() => end("timeout"), timeoutMs);
    if (signal?.aborted) abort();
    signal?.addEventListener("abort", abort);
  });
}

function collect(
  stream: NodeJS.ReadableStream,
  maxBytes: number,
  encoding: BufferEncoding = "utf8",
) {
  const chunks: Buffer[] = [];
  let length = 0;
  const collect = (chunk: Buffer) => {
    const rest = maxBytes - length;
    if (chunk.length > rest) collected.isCut = true;
    if (rest > 0) chunks.push(chunk.subarray(0, rest));
    length += chunk.length;
  };
  const collected = {
    isCut: false,
    text: () => Buffer.concat(chunks).toString(encoding),
    /** Reads on without keeping anything: whoever still writes would end with a closed stream. */
    drop() {
      chunks.length = 0;
      stream.off("data", collect).resume();
    },
  };
  stream.on("data", collect);
  return collected;
}
