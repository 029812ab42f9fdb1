import { join } from "node:path";
import { toError } from "#shared/to-error.ts";
import { registerAccountsIpc } from "../accounts/accounts-ipc.ts";
import { hasAmbientWindow } from "../ambient/has-ambient-window.ts";
import { registerCorsSuggestInjector } from "../browser/cors-suggest-injector.ts";
import { showAgentNotifications } from "../daemon/agent-notifications.ts";
import { drawAutomationBadge } from "../debug/automation-badge.ts";
import { setupE2EIdleTimeout } from "../debug/idle-timeout.ts";
import { registerAppIdentityIpc } from "../ipc/app-identity.ts";
import { registerRoutes } from "../ipc/register-routes.ts";
import { registerPageKeys } from "../keys/page-keys.ts";
import { registerLocalMediaProtocol } from "../local-files/local-media-protocol.ts";
import { registerMountProtocol } from "../local-files/mount-protocol.ts";
import { createMenu } from "../menus/application-menu.ts";
import type { Shell } from "../shell.ts";
import { DESKTOP_SHELL_SCHEME } from "../windows/loading/shell-page-url.ts";
import { servePageFolder } from "./schemes.ts";

const badgeDelayMs = 500;

/** All that needs the browser engine, up to the open window and what goes on behind it. */
export async function runReadyPhase(shell: Shell) {
  const { host, environment, clock } = shell;
  const { isE2E, isHeadless, isComputerMode } = environment;

  if (environment.debugsExtensions) {
    process.stderr.write(`[ext-timing] ready after ${Math.round(process.uptime() * 1000)} ms\n`);
  }

  if (environment.isPackaged) {
    const pages = servePageFolder(join(host.app.resourcesPath, "dist"));
    host.sessions.default.handleScheme(DESKTOP_SHELL_SCHEME, pages);
  } else {
    shell.pageServer.guard(host, environment, clock);
  }
  registerLocalMediaProtocol(shell);
  registerMountProtocol(shell);
  shell.dock.setUp();
  createMenu(shell);
  registerPageKeys(shell);
  registerRoutes(shell);
  registerAccountsIpc(shell);
  showAgentNotifications(shell);
  shell.appIdentities.stampRequests(host.sessions.default);
  registerAppIdentityIpc(shell);
  registerCorsSuggestInjector(shell);

  const { window, shown } = shell.windowSessions.openSavedWindows();
  if (hasAmbientWindow(environment)) void openAmbientAssistant(shell);
  if (isE2E && !isHeadless) {
    window.showInactive();
    clock.after(badgeDelayMs, () => drawAutomationBadge(shell));
  }
  // On its first start the desktop's own programs would else work beside the page.
  void shown.then(() => shell.links.claimScheme());
  void shown.then(() => serveTools(shell));

  shell.updates.installAppUpdateRpc();
  shell.updates.setupAutoUpdater();
  if (!isComputerMode) setupE2EIdleTimeout(shell);
}

async function openAmbientAssistant(shell: Shell) {
  const { AmbientAssistant } = await import("../ambient/ambient-assistant.ts");
  shell.ambient = new AmbientAssistant(shell);
}

/** Whoever looks into the program can wait for its first window. */
async function serveTools(shell: Shell) {
  try {
    const { startDebugServer } = await import("../debug/debug-server.ts");
    startDebugServer(shell);
  } catch (error) {
    console.error("[debug-server] failed to start:", toError(error).message);
  }
}
