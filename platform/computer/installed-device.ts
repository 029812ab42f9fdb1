import { createHash } from "node:crypto";
import { once } from "node:events";
import { connect } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";
import { z } from "zod";
import { isServed } from "#shared/device/is-served.ts";
import { sessionVariables } from "#shared/types/computer-line.ts";
import { type Methods, method } from "./calls.ts";
import type { Device, DeviceOptions } from "./device.ts";
import { leave, type Program, StartEntry } from "./start-entry.ts";

const answerMs = 30_000;

/** How often a program whose shells would end with it looks whether it can make room. */
const patienceMs = 10_000;

const session = z.object({
  variables: z.partialRecord(z.enum(sessionVariables), z.string()),
});

/** The program of this device when the system starts it, and no desktop program. Each folder has its own. */
export class InstalledDevice {
  private readonly entry: StartEntry;
  private readonly socket: string;

  constructor(
    private readonly folder: string,
    private readonly appVersion: string | undefined,
  ) {
    const stateFolder = join(folder, "daemon");
    const name = createHash("sha256").update(folder).digest("hex").slice(0, 8);
    this.entry = new StartEntry(stateFolder, `device-${name}`);
    this.socket = join(stateFolder, "daemon.sock");
  }

  /** Settles once the device answers. Throws a sentence when nothing can start its program with the machine. */
  async install() {
    const way = await this.entry.add(this.program);
    if (!way) {
      await this.entry.remove();
      throw new Error("Nothing can start it with this machine: there is no systemd, and no cron.");
    }
    if (way === "cron") this.entry.start();
    for (const end = Date.now() + answerMs; !(await answersPing(this.socket)); await wait(200)) {
      if (Date.now() > end) throw new Error("It was installed, but does not answer.");
    }
  }

  /** For a desktop program that lies elsewhere since the installation, or is another version. */
  async repair() {
    if (!this.entry.isFor(this.program)) await this.install();
  }

  /** Its program ends with it. */
  uninstall(): Promise<void> {
    return this.entry.remove();
  }

  /**
   * Opens the device, as soon as no desktop program serves it, which may have come first. Its commands have this
   * environment.
   */
  async run(
    openDevice: (options: Partial<DeviceOptions>) => Promise<Device | null>,
    environment: Record<string, string>,
  ) {
    let device: Device | null = null;
    const makeRoom = () => {
      if (device?.isBusy) setTimeout(makeRoom, patienceMs);
      else leave();
    };
    this.entry.follow(makeRoom);
    const ownMethods: Methods = {
      "computer.joinSession": method(session, ({ variables }) => {
        Object.assign(environment, variables);
      }),
    };
    while (!device) {
      await untilFree(this.socket);
      device = await openDevice({ ownMethods, restart: () => this.entry.restart() });
    }
  }

  private get program(): Program {
    const version = this.appVersion ? ["--app-version", this.appVersion] : [];
    const args = ["--device", "--home", this.folder, ...version, "--installed", "run"];
    return { command: [process.execPath, process.argv[1] as string, ...args] };
  }
}

async function untilFree(path: string) {
  while (await isServed(path)) {
    // What it hears until then is for others.
    const socket = connect(path).resume();
    socket.on("error", () => {});
    await new Promise((resolve) => socket.once("close", resolve));
    await wait(100);
  }
}

async function answersPing(path: string): Promise<boolean> {
  const socket = connect(path).setTimeout(2000, () => socket.destroy());
  try {
    await once(socket, "connect");
    socket.write('{"type":"ping"}\n');
    for await (const line of createInterface({ input: socket })) {
      if (JSON.parse(line).type === "pong") return true;
    }
    return false;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
