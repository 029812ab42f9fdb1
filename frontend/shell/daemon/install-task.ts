import { writeFileSync } from "node:fs";
import { toError } from "#shared/to-error.ts";
import type { InstallArgs } from "../start/environment.ts";
import type { DaemonLink } from "./daemon-link.ts";

/** Has the daemon start with the machine, or no longer. Answers the exit code; whoever waits for a file reads why there. */
export async function runInstallTask(
  daemon: Pick<DaemonLink, "change">,
  { task, statusPath, token }: InstallArgs,
): Promise<number> {
  const error = await daemon.change(task);
  // Past the console's filter: nothing else of this start can be seen.
  if (error) process.stderr.write(`${error}\n`);
  try {
    // By the token its reader knows that this is no older one.
    if (statusPath) writeFileSync(statusPath, JSON.stringify({ ok: !error, error, token }));
  } catch (failure) {
    process.stderr.write(`${toError(failure).message}\n`);
    return 1;
  }
  return error ? 1 : 0;
}
