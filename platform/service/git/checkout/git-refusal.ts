import type { ProcessResult } from "#shared/device/run-process.ts";
import { Refusal } from "../../refusal.ts";

/** Git would name a path on this machine, and advise to remove what lies there. */
export const atWorkText =
  "Git is at work in this repository, as in a terminal. Try again once it is done.";

/** What git refuses is refused with its own words. */
export function expectSuccess(result: ProcessResult): ProcessResult {
  if (result.exitCode !== 0) throw new Refusal(409, textOf(result));
  return result;
}

/** Git tells some refusals on its ordinary output. */
export function textOf({ stdout, stderr }: ProcessResult): string {
  return `${stderr}\n${stdout}`.trim() || "git has failed.";
}
