import type { DesktopHost, Window } from "#platform/desktop/contract.ts";
import { listOf, recordOf } from "#shared/json.ts";
import { registerDaemonIpc } from "../daemon/daemon-ipc.ts";
import { registerOnePasswordNudgeIpc } from "../extensions/one-password-nudge.ts";
import { registerWindowIndependentIpc } from "../ipc/program-routes.ts";
import { registerQuitIpc } from "../ipc/quit-routes.ts";
import type { Shell } from "../shell.ts";
import { setEngineSwitches } from "./engine-switches.ts";
import { findLaunchUrl, userDataFolder } from "./environment.ts";
import { ExtensionRuntime, extensionLogger } from "./extension-runtime.ts";
import { logEndedProcesses } from "./process-logs.ts";
import { followProgramEnd } from "./program-end.ts";
import { PRIVILEGED_SCHEMES } from "./schemes.ts";

/**
 * All that has to be in place before the browser engine starts. False when the program runs already;
 * that one has got the arguments then.
 */
export async function runLoadPhase(shell: Shell): Promise<boolean> {
  const { host, environment, links } = shell;
  const { app } = host;
  const { argv, installArgs, platform } = environment;

  registerDaemonIpc(shell);
  const extensionRuntime = new ExtensionRuntime(app);
  setEngineSwitches(app, environment);
  (await extensionRuntime.load("logger")).setLogger(extensionLogger(host.windows, environment));
  await extensionRuntime.stampValues(environment.variables);
  if (environment.isHeadless) suppressWindows(host);
  app.setUserDataPath(userDataFolder(environment, app.getPath("appData")));

  // The daemon is installed also while the program is open.
  if (!installArgs) {
    if (!(await app.requestSingleInstanceLock({ argv }))) return false;
    app.on("second-instance", (theirs, data) => takeSecondLaunch(shell, theirs, data));
  }

  host.sessions.declareSchemes(PRIVILEGED_SCHEMES);
  if (platform === "darwin") app.setAboutName(environment.appName);
  if (!installArgs) {
    links.init(() => findWindowForLink(shell));
    const url = findLaunchUrl(argv);
    if (url) links.routeIncomingUrl(url, null);
  }
  registerQuitIpc(shell);
  logEndedProcesses(app, environment);
  registerOnePasswordNudgeIpc(shell);
  shell.updates.registerUpdateIpc();
  followProgramEnd(shell);
  registerWindowIndependentIpc(shell);
  return true;
}

function suppressWindows({ windows }: DesktopHost) {
  windows.suppressShow((operation) => {
    console.warn(`[TOVANE_HEADLESS_WINDOW_SUPPRESSED] ${operation}`);
  });
}

function takeSecondLaunch(shell: Shell, argv: string[], data: unknown) {
  const url = findLaunchUrl(listOf(recordOf(data).argv)) ?? findLaunchUrl(argv);
  // While the engine starts there is no window yet, and the link waits for the first.
  if (url) return shell.links.routeIncomingUrl(url, findWindowForLink(shell));
  const window = shell.registry.getFocusedWindow();
  if (window?.isMinimized()) window.restore();
  window?.focus();
}

/** The window used last of those in which somebody is signed in: in any other the link would wait. */
function findWindowForLink({ registry, signedInPages }: Shell): Window | null {
  const windows = registry.listByLastUse().map(({ window }) => window);
  return windows.find(({ page }) => signedInPages.has(page)) ?? registry.getFocusedWindow();
}
