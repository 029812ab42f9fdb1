import { randomUUID } from "node:crypto";
import { fstatSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { guardMarked } from "#shared/device/process-guard.ts";
import { COMPUTER_TOKEN_VARIABLE, type ProgramToDevice } from "#shared/types/computer-line.ts";
import { Computer } from "./computer.ts";
import { DeviceIdentity } from "./device-identity.ts";
import { DeviceLine } from "./lines/device-line.ts";
import { ServiceLine } from "./lines/service-line.ts";
import { leaveProgram, linkMachine } from "./link-machine.ts";
import { agentEnvironment, deviceEnvironment } from "./shells/environment.ts";

const usage = `computer.js --device --home FOLDER
  | --service URL --computer ID --home FOLDER
  | --link URL --token TOKEN`;

/** Serves the user's own disk. The folder is where the desktop program keeps what belongs to the device. */
async function startDevice(folder: string) {
  const stateFolder = join(folder, "daemon");
  const computer = new Computer({
    home: homedir(),
    stateFolder,
    environment: deviceEnvironment(),
    onShellsChange: () => device.send(snapshot()),
  });
  const service = new ServiceLine(computer, {
    onPhase: (phase) => identity.notePhase(phase),
    onMetadata: (metadata) => identity.noteMetadata(metadata),
  });
  const identity = new DeviceIdentity(
    stateFolder,
    computer.report.workspace_path,
    service,
    (message) => device.send(message),
    () => device.hangUp(),
  );
  const device = new DeviceLine(
    join(stateFolder, "daemon.sock"),
    { ...computer.methods, ...identity.methods() },
    () => [...(identity.news ? [identity.news] : []), snapshot()],
  );
  let sequence = 0;
  const snapshot = (): ProgramToDevice => {
    const terminals = computer.shells.list.map(({ id, name, cwd }) => ({ id, name, cwd }));
    sequence++;
    return { type: "current-device-state", sequence, generatedAt: Date.now(), terminals };
  };
  if (!(await device.open())) process.exit(0);
  identity.connect();
}

/** Serves a folder as the disk of one of the agent's computers. */
function startAgentComputer(url: string, computerId: string, home: string) {
  mkdirSync(home, { recursive: true });
  // Commands may leave servers behind, which are part of this computer too. On a user's device they are the user's.
  const COMPUTER_RUN = randomUUID();
  guardMarked(`COMPUTER_RUN=${COMPUTER_RUN}`);
  const computer = new Computer({
    home,
    stateFolder: join(home, ".computer"),
    environment: { ...agentEnvironment(home), COMPUTER_RUN },
  });
  const service = new ServiceLine(computer);
  const token = process.env[COMPUTER_TOKEN_VARIABLE] ?? "";
  service.connect({ url, computerId, token, isMachineToken: true });
}

/** Serves the user's own disk under one more name, until the service knows that no longer. */
function startLinkedComputer(url: string, computerId: string) {
  const stateFolder = join(homedir(), ".tovane/linked", computerId);
  const computer = new Computer({
    home: homedir(),
    stateFolder,
    environment: deviceEnvironment(),
    restart() {
      leaveProgram(process.argv.slice(1), process.env);
      process.exit(0);
    },
  });
  const service = new ServiceLine(computer, { onRefused: () => process.exit(0) });
  const token = process.env[COMPUTER_TOKEN_VARIABLE] ?? "";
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
  const { values } = parseArgs({
    options: {
      device: { type: "boolean" },
      service: { type: "string" },
      computer: { type: "string" },
      home: { type: "string" },
      link: { type: "string" },
      token: { type: "string" },
    },
  });
  const { device, service, computer, home, link, token } = values;
  // The shell that has begun this one may have ended its input already.
  if (link && token) return linkMachine(link, token);
  endWithStarter();
  if (device && home) return startDevice(resolve(home));
  if (service && computer && home) return startAgentComputer(service, computer, resolve(home));
  if (service && computer) return startLinkedComputer(service, computer);
  throw new Error(usage);
}

start().catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
