import { openSync, readFileSync, realpathSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { createBrowserEngine } from "#platform/browser-engine/index.ts";
import type { UpdateSource } from "#platform/desktop/contract.ts";
import { startChromiumHost } from "#platform/desktop/index.ts";
import { findPortOwner, untilServerEnds } from "#shared/device/server-proof.ts";
import { toError } from "#shared/to-error.ts";
import { hasAmbientWindow } from "./ambient/has-ambient-window.ts";
import type { ShellFacts } from "./bridge/install-bridge.ts";
import { systemClock } from "./clock.ts";
import { deviceProgram } from "./daemon/device-program.ts";
import { type BridgeScripts, Shell } from "./shell.ts";
import { readBuildEnv } from "./start/build-env.ts";
import { type Launch, readEnvironment, type ShellEnvironment } from "./start/environment.ts";
import {
  ignoreBrokenPipes,
  installConsoleFilter,
  installUncaughtLogs,
  installWarningFilter,
} from "./start/process-logs.ts";
import { startShell } from "./start/start-shell.ts";
import { PageServer } from "./windows/loading/page-server.ts";

/** The checkout that an unpackaged build was made from; a packaged one has none. */
declare const CHECKOUT: string | null;

const scriptFolder = import.meta.dirname;
const resourcesPath = dirname(scriptFolder);
/** Of a packaged program, where the one lies that was installed first. Its scripts start whichever is the newest. */
const installedPath = dirname(dirname(realpathSync(process.argv[1] as string)));

const launch: Launch = {
  isPackaged: CHECKOUT === null,
  argv: process.argv,
  platform: process.platform,
  variables: process.env,
  buildEnv: readBuildEnv(scriptFolder),
};

async function main() {
  // As long as it is open, an update by another program leaves this version alone.
  openSync(import.meta.filename, "r");
  installConsoleFilter(console, launch);
  installWarningFilter(process);
  installUncaughtLogs(process);
  ignoreBrokenPipes([process.stdout, process.stderr]);

  const environment = readEnvironment(launch);
  const version = import.meta.env.APP_VERSION;
  const host = startChromiumHost({
    name: environment.appName,
    version,
    isPackaged: launch.isPackaged,
    appPath: CHECKOUT ?? resourcesPath,
    resourcesPath,
    argv: launch.argv,
    command: launchCommand(environment),
    icon: join(resourcesPath, "public", `${environment.iconName}.png`),
    headless: environment.isHeadless,
    reachesLoopback: !launch.isPackaged || environment.tovaneEnv === "local",
    updates: launch.isPackaged ? updateSource() : undefined,
  });
  // The engine needs a moment to write what the pages have stored. "disconnect" is the launcher's end.
  for (const end of ["SIGINT", "SIGTERM", "SIGHUP", "disconnect"])
    process.on(end, () => host.app.quit());

  const { DEV_SERVER_PORT, SERVICE_DATA } = environment.variables;
  // Started by a link, the program does not run in the checkout.
  const serviceData = resolve(host.app.appPath, SERVICE_DATA || ".data");
  const pagePort = [Number(DEV_SERVER_PORT), serviceData] as const;
  const pageServer = new PageServer(
    // A packaged program has its own pages, and does not know whose service it calls.
    async () => (launch.isPackaged ? "own" : findPortOwner(...pagePort)),
    () => untilServerEnds(...pagePort),
  );
  const bridgeScripts = readBridgeScripts(environment);
  const runDevice = deviceProgram(
    join(launch.isPackaged ? installedPath : dirname(resourcesPath), "computer.js"),
    version,
  );
  const shell = new Shell(
    host,
    environment,
    systemClock,
    bridgeScripts,
    pageServer,
    runDevice,
    createBrowserEngine,
  );
  await startShell(shell).catch((error) => {
    const isRead = process.stderr.isTTY || environment.isHeadless;
    if (!isRead) host.dialogs.showFailure(toError(error).message);
    throw error;
  });
}

function updateSource(): UpdateSource {
  const { UPDATE_FEED_URL, UPDATE_PUBLIC_KEY, API_URL } = import.meta.env;
  const feedUrl = new URL(UPDATE_FEED_URL, API_URL).href;
  return { feedUrl, publicKey: UPDATE_PUBLIC_KEY, root: installedPath };
}

/** The build has made `pageBridge` of the folder `bridge/`; the host supplies the rest of the names. */
function readBridgeScripts(environment: ShellEnvironment): BridgeScripts {
  const code = readFileSync(join(scriptFolder, "bridge.js"), "utf8");
  const facts: ShellFacts = {
    platform: environment.platform,
    build: Number(import.meta.env.BUILD_NUMBER),
    daemonLaunched: environment.isComputerMode,
    profileName: environment.debugProfileName || null,
    hasAmbientWindow: hasAmbientWindow(environment),
  };
  const scope = `{ transport, expose, pathForFile }, ${JSON.stringify(facts)}`;
  return {
    client: `${code}\npageBridge.installBridge(${scope});`,
    overlay: `${code}\npageBridge.installOverlayBridge(${scope});`,
    ambient: `${code}\npageBridge.installAmbientBridge(${scope});`,
  };
}

/** The system starts the program for a link without the variables that it was started with now. */
function launchCommand({ variables, argv }: ShellEnvironment): string[] {
  const names = [
    "TOVANE_ENV",
    "DEV_SERVER_PORT",
    "SERVICE_PORT",
    "SERVICE_DATA",
    // Else the link would open another program beside the one that runs.
    "ELECTRON_USER_DATA_DIR",
    "TOVANE_HOME",
    "UV_THREADPOOL_SIZE",
  ].filter((name) => variables[name]);
  return ["env", ...names.map((name) => `${name}=${variables[name]}`), ...argv.slice(0, 2)];
}

main().catch((error) => {
  // Past the console's filter: a program that does not even start has to say why.
  process.stderr.write(`${toError(error).message}\n`);
  process.exit(1);
});
