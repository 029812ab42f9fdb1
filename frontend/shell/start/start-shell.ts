import type { Shell } from "../shell.ts";
import { runLoadPhase } from "./load-phase.ts";
import { runReadyPhase } from "./ready-phase.ts";

/** Rejects with a sentence when the program cannot run on this machine. */
export async function startShell(shell: Shell) {
  const { app } = shell.host;
  if (!(await runLoadPhase(shell))) return app.quit();
  await app.whenReady();
  await runReadyPhase(shell);
}
