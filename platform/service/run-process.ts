import { spawn } from "node:child_process";

export interface ProcessOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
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

/** How long a program has to clean up, as git does with its locks, before it is killed. */
const graceMs = 2000;

/** Each leads a process group, by which it is ended with all that it has started. */
const runningGroups = new Set<number>();
process.on("exit", () => {
  for (const group of runningGroups) endGroup(group, "SIGTERM");
});

/** Runs a program without a shell and waits until it and its children are done. Never rejects. */
export function runProcess(
  program: string,
  args: readonly string[],
  { cwd, env, timeoutMs, signal, maxBytes = Number.POSITIVE_INFINITY }: ProcessOptions,
): Promise<ProcessResult> {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      cwd,
      env,
      detached: true,
      stdio: ["ignore", "pipe", "pipe"],
    });
    const stdout = collect(child.stdout, maxBytes);
    const stderr = collect(child.stderr, maxBytes);
    const { pid } = child;
    if (pid) runningGroups.add(pid);

    let ended: "timeout" | "abort" | null = null;
    let killTimer: NodeJS.Timeout | undefined;
    const end = (cause: "timeout" | "abort") => {
      if (ended || !pid) return;
      ended = cause;
      endGroup(pid, "SIGTERM");
      killTimer = setTimeout(() => endGroup(pid, "SIGKILL"), graceMs);
    };
    const abort = () => end("abort");
    const timer = setTimeout(() => end("timeout"), timeoutMs);
    if (signal?.aborted) abort();
    signal?.addEventListener("abort", abort);

    const finish = (exitCode: number, note = "") => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
      if (ended && pid) {
        // A child may have closed its streams and live on.
        endGroup(pid, "SIGKILL");
        clearTimeout(killTimer);
      }
      if (pid) runningGroups.delete(pid);
      const cut = [stdout, stderr].some((stream) => stream.isCut);
      const notes = [stderr.text(), cut ? `truncated after ${maxBytes} bytes` : "", note];
      resolve({
        stdout: stdout.text(),
        stderr: notes.filter(Boolean).join("\n"),
        exitCode,
        timedOut: ended === "timeout",
      });
    };
    child.once("error", (error) => {
      if (!pid) finish(127, `${program} could not be started: ${error.message}`);
    });
    child.once("close", (code) => {
      if (!pid) return;
      if (ended === "timeout") finish(124, `${program} was ended after ${timeoutMs / 1000} s.`);
      else finish(ended ? 124 : (code ?? 124));
    });
  });
}

function endGroup(group: number, signal: NodeJS.Signals) {
  try {
    process.kill(-group, signal);
  } catch {
    // All of it has ended.
  }
}

function collect(stream: NodeJS.ReadableStream, maxBytes: number) {
  const chunks: Buffer[] = [];
  let length = 0;
  const collected = {
    isCut: false,
    text: () => Buffer.concat(chunks).toString("utf8"),
  };
  stream.on("data", (chunk: Buffer) => {
    const rest = maxBytes - length;
    if (chunk.length > rest) collected.isCut = true;
    if (rest > 0) chunks.push(chunk.subarray(0, rest));
    length += chunk.length;
  });
  return collected;
}
