import { once } from "node:events";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { App, AppEvents, HostOptions, PathName, ProcessMetrics } from "../contract.ts";
import { Listeners } from "../listeners.ts";
import type { ChromiumHost } from "./host.ts";
import { clearPageTraces } from "./pages/page-traces.ts";
import type { Browser } from "./process/browser.ts";
import { appDataFolder, downloadsFolder, programsFolder } from "./process/folders.ts";
import { ProtocolClient } from "./process/protocol-client.ts";
import { startAnew } from "./process/relaunch.ts";
import { SingleInstance } from "./process/single-instance.ts";

/** Chromium writes cookies and storage to disk before it ends; longer than this it never takes. */
const browserEndMs = 5000;

export class ChromiumApp implements App {
  readonly name: string;
  readonly version: string;
  readonly isPackaged: boolean;
  readonly appPath: string;
  readonly resourcesPath: string;
  runtimeVersion: string | null = null;
  userAgentFallback = "";
  isQuitting = false;
  private readonly paths: Record<PathName, string>;
  private readonly listeners = new Listeners<AppEvents>();
  private readonly instance: SingleInstance;
  private readonly protocols: ProtocolClient;
  private browser: Browser | null = null;
  private ready: Promise<void> | null = null;
  private gpuProcess = 0;
  private relaunches = false;

  constructor(
    private readonly host: ChromiumHost,
    private readonly options: HostOptions,
  ) {
    this.name = options.name;
    this.version = options.version;
    this.isPackaged = options.isPackaged;
    this.appPath = options.appPath;
    this.resourcesPath = options.resourcesPath;
    const home = homedir();
    const appData = appDataFolder();
    this.paths = {
      home,
      appData,
      userData: join(appData, options.name),
      downloads: downloadsFolder(home, appData),
      temp: tmpdir(),
    };
    this.instance = new SingleInstance(({ argv, data }) =>
      this.fire("second-instance", argv, data),
    );
    const { command = options.argv.slice(0, 2), icon = "" } = options;
    this.protocols = new ProtocolClient(options.name, command, icon, {
      data: programsFolder(),
      settings: appDataFolder(),
    });
  }

  on<Name extends keyof AppEvents>(name: Name, listener: (...values: AppEvents[Name]) => void) {
    return this.listeners.add(name, listener);
  }

  fire<Name extends keyof AppEvents>(name: Name, ...values: AppEvents[Name]) {
    this.listeners.emit(name, ...values);
  }

  getPath(name: PathName) {
    return this.paths[name];
  }

  setUserDataPath(path: string) {
    this.paths.userData = path;
  }

  setSwitch(name: string, value?: string) {
    this.host.switches.set(name, value);
  }

  requestSingleInstanceLock(data: unknown): Promise<boolean> {
    return this.instance.request(this.paths.userData, { argv: this.options.argv, data });
  }

  whenReady(): Promise<void> {
    this.ready ??= this.start();
    return this.ready;
  }

  isReady() {
    return this.browser !== null;
  }

  async quit() {
    if (this.isQuitting) return;
    this.isQuitting = true;
    const nextStart = this.instance.end();
    this.fire("before-quit");
    for (const window of this.host.windows.all()) {
      // The end of one window can be that of others.
      if (!window.isDestroyed()) window.close();
    }
    this.fire("will-quit");
    this.host.updates?.installOnQuit();
    await this.host.windows.farewells;
    await this.endBrowser();
    // A disk in a network may be silent for days. The next program moves what is left.
    await Promise.race([this.host.savedFiles.handOver(), nextStart]);
    clearPageTraces(this.paths.userData);
    this.end(0);
  }

  exit(code: number) {
    this.isQuitting = true;
    this.browser?.close();
    this.end(code);
  }

  /** For when it has ended. */
  relaunch() {
    this.relaunches = true;
  }

  isDefaultProtocolClient(scheme: string) {
    return this.protocols.isDefault(scheme);
  }

  setAsDefaultProtocolClient(scheme: string) {
    return this.protocols.makeDefault(scheme);
  }

  protocolClientName(scheme: string) {
    return this.protocols.nameOf(scheme);
  }

  focus() {
    const window = this.host.windows.focused() ?? this.host.windows.all()[0];
    window?.moveTop();
    window?.focus();
  }

  getMetrics(): ProcessMetrics[] {
    const metrics = this.host.processes.read(this.browser?.process.pid ?? 0);
    // Chromium starts another one by itself and tells nobody.
    const gpuProcess = metrics.find(({ type }) => type === "gpu-process")?.pid;
    if (this.gpuProcess && gpuProcess && gpuProcess !== this.gpuProcess) {
      this.fire("child-process-gone", { type: "GPU", reason: "crashed", exitCode: 0 });
    }
    this.gpuProcess = gpuProcess ?? this.gpuProcess;
    return metrics;
  }

  setAboutName() {}

  private async start() {
    const { userData } = this.paths;
    this.browser = await this.host.start(userData, this.userAgentFallback);
    const version = await this.browser.devTools.browser.send("Browser.getVersion");
    this.runtimeVersion = version.product.replace(/^.*\//, "");
    this.userAgentFallback ||= version.userAgent;
    this.browser.process.once("exit", (code, signal) => {
      if (this.isQuitting) return;
      const reason = signal ? "killed" : "crashed";
      this.fire("child-process-gone", { type: "Browser", reason, exitCode: code ?? 0 });
      // Nothing of the program can be seen any more.
      this.exit(1);
    });
  }

  private async endBrowser() {
    if (!this.browser) return;
    const { process: child } = this.browser;
    if (child.exitCode !== null || child.signalCode !== null) return;
    const timer = setTimeout(() => child.kill("SIGKILL"), browserEndMs);
    this.browser.close();
    await once(child, "exit");
    clearTimeout(timer);
  }

  private async end(code: number) {
    this.instance.release();
    if (this.relaunches) await startAnew(this.options.argv.slice(0, 2));
    const { onExit = process.exit } = this.options;
    onExit(code);
  }
}
