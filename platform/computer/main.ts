import { randomUUID } from "node:crypto";
import { fstatSync, mkdirSync, openSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { setImmediate as immediate } from "node:timers/promises";
import { parseArgs } from "node:util";
import { guardMarked } from "#shared/device/process-guard.ts";
import { computerTokenVariable } from "#shared/types/computer-line.ts";
import { Apps } from "./apps/apps.ts";
import { Computer } from "./computer.ts";
import { appEnvironment, appFolder } from "./desktop-program/app-environment.ts";
import { DesktopApp } from "./desktop-program/desktop-app.ts";
import { Device, type DeviceOptions } from "./device.ts";
import { InstalledDevice } from "./installed-device.ts";
import { ServiceLine } from "./lines/service-line.ts";
import { StarterLine } from "./lines/starter-line.ts";
import { linkedFolder, linkedServiceOwner, linkMachine } from "./link-machine.ts";
import { agentEnvironment, deviceEnvironment } from "./shells/environment.ts";
import { withUserEnvironment } from "./shells/user-environment.ts";
import { leave, StartEntry } from "./start-entry.ts";

const usage = `computer.js --device --home FOLDER [--app-version VERSION] [--installed TASK]
  | --service URL --computer ID --home FOLDER [--state FOLDER] [--app SCRIPT]
  | --releases --home FOLDER
  | --link URL --token TOKEN`;

/**
 * Serves the user's own disk. The folder is where the desktop program keeps what belongs to the device. A task is for
 * the program that the system starts.
 */
async function startDevice(folder: string, appVersion: string | undefined, task?: string) {
  const environment = deviceEnvironment();
  const open = async (options?: Partial<DeviceOptions>) => {
    const stateFolder = join(folder, "daemon");
    const commandEnvironment = withUserEnvironment(environment);
    const ownDisk = { home: homedir(), environment, commandEnvironment };
    const device = new Device({ ...ownDisk, stateFolder, ...options });
    device.report({ current_app_version: appVersion });
    return (await device.open()) ? device : null;
  };
  const installed = new InstalledDevice(folder, appVersion);
  if (task === "run") return installed.run(open, environment);
  if (task === "install") await installed.install();
  else if (task === "repair") await installed.repair();
  else if (task === "uninstall") await installed.uninstall();
  else if (await open()) return;
  process.exit(0);
}

/** Serves a folder as the disk of one of the agent's computers. */
function startAgentComputer(url: string, computerId: string, home: string, stateFolder: string) {
  const computer = new Computer({
    home,
    stateFolder,
    environment: guardedEnvironment(home),
    findViewer: () => line.findViewer(),
  });
  const line = new ServiceLine(computer);
  const token = process.env[computerTokenVariable] ?? "";
  line.connect({ url, computerId, token, isMachineToken: true });
}

/** As that, with a desktop program of its own, which finds in this computer its device. */
async function startAppComputer(
  url: string,
  computerId: string,
  home: string,
  stateFolder: string,
  script: string,
) {
  const environment = guardedEnvironment(home);
  const folder = appFolder(stateFolder);
  const app = new DesktopApp(script, appEnvironment(environment, folder, url), (state) =>
    device.report({ app_lifecycle_state: state }),
  );
  const device = new Device({
    home,
    stateFolder: join(folder, "daemon"),
    environment,
    ownMethods: app.methods(),
    onProgram: () => app.noteConnected(),
  });
  device.report({ app_lifecycle_state: app.state });
  const token = process.env[computerTokenVariable] ?? "";
  // As the program's pages will say: another name for the service would end this connection.
  await device.open({
    url: `ws://localhost:${new URL(url).port}`,
    computerId,
    token,
    machineToken: token,
  });
}

/** Runs what the service has released. It is no computer: its starter alone reaches it, and nothing but apps runs there. */
function startReleases(home: string) {
  new StarterLine(new Apps(home, guardedEnvironment(home)).methods());
}

/** Commands may leave servers behind, which are part of this computer too. On a user's device they are the user's. */
function guardedEnvironment(home: string): Record<string, string> {
  const COMPUTER_RUN = randomUUID();
  guardMarked(`COMPUTER_RUN=${COMPUTER_RUN}`);
  return { ...agentEnvironment(home), COMPUTER_RUN };
}

/** Serves the user's own disk under one more name, until the service knows that no longer. */
function startLinkedComputer(url: string, computerId: string) {
  const stateFolder = linkedFolder(computerId);
  const entry = new StartEntry(stateFolder, computerId);
  const environment = deviceEnvironment();
  const computer = new Computer({
    home: homedir(),
    stateFolder,
    environment,
    commandEnvironment: withUserEnvironment(environment),
    restart: () => entry.restart(),
  });
  const token = process.env[computerTokenVariable] ?? "";
  const [script = "", ...args] = process.argv.slice(1);
  const command = [process.execPath, script, ...args] as const;
  entry.renew({ command, variables: { [computerTokenVariable]: token } });
  // Whoever pastes a new command wants this program replaced.
  entry.follow(leave);
  const onRemoved = async () => {
    await entry.remove();
    process.exit(0);
  };
  const service = new ServiceLine(computer, linkedServiceOwner(computerId), { onRemoved });
  service.connect({ url, computerId, token, isMachineToken: true });
}

/** However the program that has started this one ends, its channel or the input that it holds ends with it. */
function endWithStarter() {
  const end = () => process.exit(0);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP", "disconnect"]) process.on(signal, end);
  // The channel may have ended before anybody listened.
  if (process.connected === false) end();
  const input = fstatSync(0);
  if (input.isFIFO() || input.isSocket()) process.stdin.once("end", end).resume();
}

async function start() {
  // As long as it is open, an update of the desktop program leaves this version alone.
  openSync(import.meta.filename, "r");
  const { values } = parseArgs({
    options: {
      device: { type: "boolean" },
      releases: { type: "boolean" },
      service: { type: "string" },
      computer: { type: "string" },
      home: { type: "string" },
      state: { type: "string" },
      app: { type: "string" },
      "app-version": { type: "string" },
      installed: { type: "string" },
      link: { type: "string" },
      token: { type: "string" },
    },
  });
  const { device, releases, service, computer, home, app, link, token } = values;
  // The shell that has begun this one may have ended its input already.
  if (link && token) return linkMachine(link, token);
  endWithStarter();
  // Newer versions of Node.js tell of a channel that has ended by now only after the first turn.
  await immediate();
  if (device && home) return startDevice(resolve(home), values["app-version"], values.installed);
  if (releases && home) return startReleases(resolve(home));
  if (service && computer && home) {
    mkdirSync(home, { recursive: true });
    const { state = join(home, ".computer") } = values;
    const folders = [resolve(home), resolve(state)] as const;
    return app
      ? startAppComputer(service, computer, ...folders, app)
      : startAgentComputer(service, computer, ...folders);
  }
  if (service && computer) return startLinkedComputer(service, computer);
  throw new Error(usage);
}

start().catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
