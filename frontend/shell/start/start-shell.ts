import { runInstallTask } from "../daemon/install-task.ts";
import type { Shell } from "../shell.ts";
import { runLoadPhase } from "./load-phase.ts";
import { runReadyPhase } from "./ready-phase.ts";

/** Rejects with a sentence when the program cannot run on this machine. */
export async function startShell(shell: Shell) {
  const { app } = shell.host;
  if (!(await runLoadPhase(shell))) return app.quit();
  // It needs neither browser nor display, and a machine that has only just started may lack both.
  const { installArgs } = shell.environment;
  if (installArgs) return app.exit(await runInstallTask(shell.daemon, installArgs));
  await app.whenReady();
  await runReadyPhase(shell);
}
