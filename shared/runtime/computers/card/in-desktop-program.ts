import type { AppRuntime } from "../../app-runtime.ts";

/** Opens what a browser has no tabs for. There the user is offered the desktop program instead. */
export function inDesktopProgram(runtime: AppRuntime, open: (runtime: AppRuntime) => void) {
  if (runtime.canControlLocalComputer) open(runtime);
  else runtime.openDownloadApp("desktop-only");
}
