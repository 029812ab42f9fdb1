import { join } from "node:path";
import { z } from "zod";
import type { ComputerReport, ProgramToDevice } from "#shared/types/computer-line.ts";
import { AppUpdates } from "./app-updates.ts";
import { browserImportMethods } from "./browser-import/import-methods.ts";
import { method } from "./calls.ts";
import { Computer, type ComputerOptions } from "./computer.ts";
import { DeviceBrowsers } from "./device-browsers.ts";
import { type Credentials, DeviceIdentity } from "./device-identity.ts";
import { DeviceLine } from "./lines/device-line.ts";
import { ServiceLine } from "./lines/service-line.ts";
import { ServiceOwner } from "./lines/service-owner.ts";
import { notificationMethods } from "./notifications.ts";

export interface DeviceOptions extends ComputerOptions {
  /** A program of this machine has connected. */
  onProgram?(): void;
}

/** A computer that the programs of its own machine reach too, above all the desktop program. */
export class Device {
  private readonly computer: Computer;
  private readonly service: ServiceLine;
  private readonly identity: DeviceIdentity;
  private readonly programs: DeviceLine;
  private readonly browsers: DeviceBrowsers;
  private readonly appUpdates: AppUpdates;
  private sequence = 0;

  constructor(options: DeviceOptions) {
    const { home, ownMethods, stateFolder, onProgram } = options;
    this.browsers = new DeviceBrowsers(
      () => this.programs.programs,
      (message) => this.service.send(message),
      () => this.programs.send(this.snapshot()),
    );
    this.appUpdates = new AppUpdates(
      () => this.programs.programs,
      (message) => this.service.send(message),
    );
    this.computer = new Computer({
      ...options,
      findViewer: () => this.service.findViewer(),
      ownMethods: {
        ...ownMethods,
        ...this.browsers.methods(),
        ...this.appUpdates.methods(),
        ...browserImportMethods(home, stateFolder),
        ...notificationMethods((message) => this.programs.send(message)),
      },
      onShellsChange: () => this.programs.send(this.snapshot()),
    });
    const serviceOwner = new ServiceOwner(join(stateFolder, "service-owner"));
    this.service = new ServiceLine(this.computer, serviceOwner, {
      onPhase: (phase) => {
        this.identity.notePhase(phase);
        if (phase !== "authenticated") return;
        void this.browsers.reportTabs();
        this.appUpdates.tellAgain();
      },
      onMetadata: (metadata) => this.identity.noteMetadata(metadata),
    });
    this.identity = new DeviceIdentity(
      stateFolder,
      this.computer.report.workspace_path,
      this.service,
      (message) => this.programs.send(message),
    );
    this.programs = new DeviceLine(
      join(stateFolder, "daemon.sock"),
      {
        ...this.computer.methods,
        ...this.identity.methods(),
        // Not for the service: a command may hold a password.
        "terminal.listCommands": method(z.object({}), () => this.computer.shells.commands),
      },
      () => {
        onProgram?.();
        return [...(this.identity.news ? [this.identity.news] : []), this.snapshot()];
      },
      () => void this.browsers.reportTabs(),
    );
  }

  /** Shells run in this program, and would end with it. */
  get isBusy(): boolean {
    return this.computer.shells.list.length > 0;
  }

  /** Answers false when another program serves this device already. Without credentials it uses what was stored. */
  async open(credentials?: Credentials): Promise<boolean> {
    if (!(await this.programs.open())) return false;
    if (credentials) this.identity.take(credentials);
    else this.identity.connect();
    return true;
  }

  /** Tells the service what has changed, now or when it is there again. */
  report(news: Partial<ComputerReport>) {
    const report = Object.assign(this.computer.report, news);
    this.service.send({ type: "report", report });
  }

  private snapshot(): ProgramToDevice {
    const terminals = this.computer.shells.list.map(({ id, name, cwd }) => ({ id, name, cwd }));
    this.sequence++;
    const { sequence } = this;
    const browser = this.browsers.state;
    return { type: "current-device-state", sequence, generatedAt: Date.now(), terminals, browser };
  }
}
