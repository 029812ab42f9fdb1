import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { bundleComputer } from "#platform/computer/bundle.ts";
import { findDisplay } from "#platform/desktop/chromium/process/browser-environment.ts";
import { appDataFolder } from "#platform/desktop/chromium/process/folders.ts";
import { relaunchMessage } from "#platform/desktop/chromium/process/relaunch.ts";
import { handOverToOwner } from "#platform/desktop/chromium/process/single-instance.ts";
import { readPort, readSettings } from "#platform/service/settings.ts";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";
import { manyThreads, nodeProgram } from "#shared/device/node-program.ts";
import { findPortOwner } from "#shared/device/server-proof.ts";
import { readEnvironment, userDataFolder } from "../frontend/shell/start/environment.ts";
import { forgetBuild, isBuilt } from "./build-hash.ts";

// Starts the service, or with "unpackaged" and "packaged" the desktop program, with a service of its own unless one runs. What
// keeps it from that is said first, and only what has changed is built. Node.js reads its settings for proxies and certificates
// as it starts, so each program is a process of its own.

const [form, ...argv] = process.argv.slice(2);
const isPackaged = form === "packaged";
const servicePort = process.env.SERVICE_PORT || "4680";
const serviceUrl = `http://127.0.0.1:${servicePort}`;
const variables = {
  TOVANE_ENV: "local",
  DEV_SERVER_PORT: servicePort,
  ...manyThreads,
  ...process.env,
  // For the service alone.
  MODEL_KEY: undefined,
};

const runningMessage = `The service runs already, at ${serviceUrl}, with the settings of its own start.`;
const strangerMessage = `Port ${servicePort} belongs to another program, or to a service that hangs or whose data folder SERVICE_DATA does not name; SERVICE_PORT sets another.`;

const children = new Set<ChildProcess>();
let isStopped = false;

/** Both answer the exit code. */
async function launchService(): Promise<number> {
  if (await isServiceRunning()) throw new Error(runningMessage);
  await buildAll();
  return exitCodeOf(run(["dist/service.js", ...argv], process.env));
}

async function launchProgram(): Promise<number> {
  const { platform } = process;
  const buildEnv = isPackaged ? { TOVANE_ENV: process.env.APP_ENV || "local" } : {};
  const environment = readEnvironment({ isPackaged, argv, platform, variables, buildEnv });
  const userData = userDataFolder(environment, appDataFolder());
  const isInstalling = environment.installArgs !== null;
  if (!isInstalling && (await handOverToOwner(userData, { argv, data: { argv } }))) return 0;

  let needsService = false;
  if (!isInstalling) {
    findBrowser();
    if (!environment.isHeadless) findDisplay();
    needsService = !(await isServiceRunning());
    if (!needsService) console.log(runningMessage);
  }
  await Promise.all([
    needsService ? buildAll().then(startService) : buildShellAlone(),
    isPackaged &&
      build("scripts/build-packaged.ts", { API_URL: serviceUrl, SYNC_SERVICE_URL: serviceUrl }),
  ]);
  if (!isPackaged && needsService) console.log(serviceUrl);
  return runProgram(`dist/${isPackaged ? "packaged" : "desktop"}/shell/main.js`);
}

/** Throws a sentence when it neither runs nor can be started. */
async function isServiceRunning(): Promise<boolean> {
  const port = readPort(process.env, "SERVICE_PORT") ?? 4680;
  // 0 takes a free one.
  const owner = port ? await findPortOwner(port, process.env.SERVICE_DATA || ".data") : "nobody";
  if (owner === "own") return true;
  if (owner !== "nobody") throw new Error(strangerMessage);
  readSettings(process.env, port);
  return false;
}

/** Goes on with the next process when the program installs an update. */
async function runProgram(script: string, args = argv): Promise<number> {
  const program = run([script, ...args], variables);
  let isRelaunching = false;
  program.on("message", (message) => {
    isRelaunching ||= message === relaunchMessage;
  });
  const code = await exitCodeOf(program);
  return isRelaunching ? runProgram(script, []) : code;
}

async function buildAll() {
  if (!isBuilt("dist")) await build("scripts/build.ts");
}

async function build(script: string, settings = {}) {
  const code = await exitCodeOf(run(["--import", "tsx", script], { ...process.env, ...settings }));
  if (code !== 0) throw new Error("The build has failed.");
}

/** A service that runs keeps the pages that it has started with. */
async function buildShellAlone() {
  if (isPackaged || isBuilt("dist")) return;
  forgetBuild("dist");
  const { bundleShell } = await import("./shell.ts");
  const { readBuildSettings } = await import("./vite/build-settings.ts");
  await Promise.all([
    bundleShell("dist/desktop", { isPackaged }),
    bundleComputer("dist/computer.js", readBuildSettings()),
  ]);
}

/** Its first line is its address; all that follows, such as the codes for signing in, is passed on. */
async function startService() {
  const service = run(["dist/service.js"], process.env, "pipe");
  const output = service.stdout as NodeJS.ReadableStream;
  const hasStarted = await Promise.race([
    once(output, "data"),
    exitCodeOf(service).then(() => false),
  ]);
  if (!hasStarted) throw new Error("The service did not start.");
  output.pipe(process.stdout);
}

/** By the end of the channel a child learns that this process was killed outright. */
function run(args: string[], env: NodeJS.ProcessEnv, output: "inherit" | "pipe" = "inherit") {
  if (isStopped) throw new Error("The start was stopped.");
  const child = spawn(nodeProgram(), args, { env, stdio: ["ignore", output, "inherit", "ipc"] });
  children.add(child);
  child.once("exit", () => children.delete(child));
  return child;
}

async function exitCodeOf(child: ChildProcess): Promise<number> {
  const [code] = await once(child, "exit");
  return code ?? 1;
}

function stop() {
  isStopped = true;
  for (const child of children) child.kill();
}

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, stop);

try {
  process.exitCode = await (form === "service" ? launchService() : launchProgram());
} catch (error) {
  if (!isStopped) console.error((error as Error).message);
  process.exitCode = 1;
} finally {
  stop();
}
