import { resolve } from "node:path";
import { z } from "zod";
import { runProcess } from "#shared/device/run-process.ts";
import { statsAt } from "../files/disk-paths.ts";
import { Refusal } from "../refusal.ts";

export const commandParams = z.object({
  cmd: z.string(),
  cwd: z.string().optional(),
  timeout: z.int().min(1).max(3_600_000).default(30_000),
  env: z.record(z.string(), z.string()).optional(),
});

export interface CommandResult {
  stdout: string;
  stderr: string;
  exitCode: number;
}

const MAX_STREAM_BYTES = 2 ** 20;

/** All that a command gets of the service's own environment, which may hold what is for the service alone. */
const passedOn = ["PATH", "LANG", "LC_ALL", "LC_CTYPE", "TZ", "TMPDIR", "USER", "LOGNAME"];

/** Runs a command in the shell of a computer whose disk is `disk`. */
export async function runCommand(
  disk: string,
  { cmd, cwd = "", timeout, env }: z.infer<typeof commandParams>,
  signal: AbortSignal,
): Promise<CommandResult> {
  const folder = resolve(disk, cwd);
  if (!statsAt(folder)?.isDirectory()) throw new Refusal(404, `There is no folder "${cwd}".`);
  const inherited = passedOn.flatMap((name) => {
    const value = process.env[name];
    return value === undefined ? [] : [[name, value]];
  });
  const { timedOut, ...result } = await runProcess("/bin/sh", ["-c", cmd], {
    cwd: folder,
    env: { ...Object.fromEntries(inherited), HOME: disk, ...env },
    timeoutMs: timeout,
    maxBytes: MAX_STREAM_BYTES,
    signal,
  });
  if (timedOut) throw new Refusal(504, `The command took longer than ${timeout / 1000} s.`);
  return result;
}
