import { attempt } from "#shared/attempt.ts";
import type { Shell } from "../shell.ts";

/** The program ends with its last window; on macOS it goes on, and gets its windows back when it is activated. */
export function followProgramEnd(shell: Shell) {
  const { host, environment, registry, tabDrags, windowSessions } = shell;
  const { app } = host;
  app.on("window-all-closed", () => {
    if (environment.platform !== "darwin") app.quit();
  });
  app.on("activate", () => {
    if (app.isReady() && registry.getAll().length === 0) windowSessions.openSavedWindows();
  });
  app.on("before-quit", () => {
    tabDrags.noteQuit();
    windowSessions.saveForNextStart();
  });
  app.on("will-quit", () => {
    attempt(() => shell.ambient?.close());
  });
}
