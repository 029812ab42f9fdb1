import { tmpdir } from "node:os";
import { join } from "node:path";
import type { App, AppEvents, Dock, HostOptions, PathName, ProcessMetrics } from "../contract.ts";
import type { Memory } from "./host.ts";
import { Noted, NotedEmitter } from "./noted.ts";

/** The programs that run, by the user-data folder that each holds. */
const lockOwners = new Map<string, MemoryApp>();
let programs = 0;

export class MemoryApp extends NotedEmitter<AppEvents> implements App {
  readonly name: string;
  readonly version: string;
  readonly isPackaged: boolean;
  readonly appPath: string;
  readonly resourcesPath: string;
  runtimeVersion: string | null = null;
  userAgentFallback = "";
  readonly dock: Dock;
  isQuitting = false;
  private readonly paths: Record<PathName, string>;
  private readonly protocols = new Set<string>();

  constructor(
    private readonly memory: Memory,
    private readonly options: HostOptions,
  ) {
    super(memory.calls);
    this.name = options.name;
    this.version = options.version;
    this.isPackaged = options.isPackaged;
    this.appPath = options.appPath;
    this.resourcesPath = options.resourcesPath;
    this.dock = new MemoryDock(memory.calls);
    // Folders of its own for each program; none of them exists until somebody makes it.
    const home = join(tmpdir(), `memory-home-${process.pid}-${++programs}`);
    this.paths = {
      home,
      appData: join(home, ".config"),
      userData: join(home, ".config", options.name),
      downloads: join(home, "Downloads"),
      temp: join(home, "tmp"),
    };
  }

  getPath(name: PathName) {
    return this.paths[name];
  }

  setUserDataPath(path: string) {
    this.paths.userData = path;
  }

  setSwitch() {}

  async requestSingleInstanceLock(data: unknown): Promise<boolean> {
    const owner = lockOwners.get(this.paths.userData);
    if (!owner) lockOwners.set(this.paths.userData, this);
    else if (owner !== this)
      owner.fire("second-instance", this.options.argv, structuredClone(data));
    return !owner || owner === this;
  }

  async whenReady() {
    this.runtimeVersion = "156.0.0.0";
    this.userAgentFallback ||= `Mozilla/5.0 (X11; Linux x86_64) Chrome/${this.runtimeVersion}`;
  }

  isReady() {
    return this.runtimeVersion !== null;
  }

  quit() {
    if (this.isQuitting) return;
    this.isQuitting = true;
    this.fire("before-quit");
    for (const window of [...this.memory.windows.open]) {
      // The end of one window can be that of others.
      if (!window.isDestroyed()) window.close();
    }
    this.fire("will-quit");
    this.#exit(0);
  }

  exit(code: number) {
    this.#exit(code);
  }

  async isDefaultProtocolClient(scheme: string) {
    return this.protocols.has(scheme);
  }

  async setAsDefaultProtocolClient(scheme: string) {
    this.protocols.add(scheme);
    return true;
  }

  async protocolClientName(scheme: string) {
    return this.protocols.has(scheme) ? this.name : "";
  }

  focus() {}

  getMetrics(): ProcessMetrics[] {
    const pages = [...this.memory.pages].map((page) => ({ pid: page.processId, type: "renderer" }));
    const processes = [{ pid: process.pid, type: "browser" }, ...pages];
    return processes.map((entry) => ({
      ...entry,
      workingSetKb: 100_000,
      peakWorkingSetKb: 100_000,
    }));
  }

  setAboutName() {}

  #exit(code: number) {
    const { userData } = this.paths;
    if (lockOwners.get(userData) === this) lockOwners.delete(userData);
    this.options.onExit?.(code);
  }
}

class MemoryDock extends Noted implements Dock {
  private isShown = true;

  setIcon() {}

  async show() {
    this.isShown = true;
  }

  hide() {
    this.isShown = false;
  }

  isVisible() {
    return this.isShown;
  }

  setMenu() {}
}
