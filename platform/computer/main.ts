import { fstatSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { COMPUTER_TOKEN_VARIABLE } from "#shared/types/computer-line.ts";
import type { Methods } from "./calls.ts";
import { DeviceIdentity } from "./device-identity.ts";
import { fileMethods } from "./files/file-methods.ts";
import { DeviceLine } from "./lines/device-line.ts";
import { ServiceLine } from "./lines/service-line.ts";
import { Places } from "./places.ts";
import { describeComputer } from "./report.ts";
import { commandMethods } from "./shells/command-methods.ts";
import { agentEnvironment, deviceEnvironment } from "./shells/environment.ts";

const usage = "computer.js --service URL --computer ID --home FOLDER | --device --home FOLDER";

/** Serves the user's own disk. The folder is where the desktop program keeps what belongs to the device. */
async function startDevice(folder: string) {
  const places = new Places(homedir());
  const environment = deviceEnvironment();
  const methods = methodsOf(places, environment);
  const stateFolder = join(folder, "daemon");

  const report = describeComputer(places, methods, environment);
  const service = new ServiceLine(methods, report, () => {}, {
    onPhase: (phase) => identity.notePhase(phase),
    onMetadata: (metadata) => identity.noteMetadata(metadata),
  });
  const identity = new DeviceIdentity(
    stateFolder,
    places.home,
    service,
    (message) => device.send(message),
    () => device.hangUp(),
  );
  const device = new DeviceLine(
    join(stateFolder, "daemon.sock"),
    { ...methods, ...identity.methods() },
    () => (identity.news ? [identity.news] : []),
  );
  if (!(await device.open())) process.exit(0);
  identity.connect();
}

/** Serves a folder as the disk of one of the agent's computers. */
function startAgentComputer(url: string, computerId: string, home: string) {
  mkdirSync(home, { recursive: true });
  const places = new Places(home);
  const environment = agentEnvironment(home);
  const methods = methodsOf(places, environment);
  const report = describeComputer(places, methods, environment);
  const token = process.env[COMPUTER_TOKEN_VARIABLE] ?? "";
  const service = new ServiceLine(methods, report, () => {});
  service.connect({ url, computerId, token, isMachineToken: true });
}

function methodsOf(places: Places, environment: Record<string, string>): Methods {
  return { ...fileMethods(places), ...commandMethods(places, environment) };
}

/** However the program that has started this one ends, its channel or the input that it holds ends with it. */
function endWithStarter() {
  const end = () => process.exit(0);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP", "disconnect"]) process.on(signal, end);
  const input = fstatSync(0);
  if (input.isFIFO() || input.isSocket()) process.stdin.once("end", end).resume();
}

async function start() {
  const { values } = parseArgs({
    options: {
      device: { type: "boolean" },
      service: { type: "string" },
      computer: { type: "string" },
      home: { type: "string" },
    },
  });
  const { device, service, computer, home } = values;
  if (device && home) return startDevice(resolve(home));
  if (service && computer && home) return startAgentComputer(service, computer, resolve(home));
  throw new Error(usage);
}

endWithStarter();
start().catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
