import { mkdirSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";
import { endGroup } from "#shared/device/process-guard.ts";
import type { DesktopHost, HostOptions } from "../contract.ts";
import { DownloadFolder } from "../download-folder.ts";
import { Focus } from "../focus.ts";
import { images } from "../images.ts";
import { IpcRegistry } from "../ipc-registry.ts";
import { UpdateClient } from "../updates/update-client.ts";
import { createValueCodec } from "../values.ts";
import { ChromiumApp } from "./app.ts";
import { ChromiumKeys } from "./keys/keys.ts";
import { SystemKeys } from "./keys/system-keys.ts";
import { Notices } from "./notices.ts";
import { Frames } from "./pages/frames.ts";
import { OpenedWindows } from "./pages/opened-windows.ts";
import type { ChromiumPage } from "./pages/page.ts";
import { clearPageTraces } from "./pages/page-traces.ts";
import { printToPdf } from "./pages/print-to-pdf.ts";
import { Browser, pageGone } from "./process/browser.ts";
import { browserEnvironment, findDisplay } from "./process/browser-environment.ts";
import { refuseFullDisk, whileThereIsRoom } from "./process/full-disk.ts";
import { HangWatch } from "./process/hang-watch.ts";
import { Processes } from "./process/processes.ts";
import { programId } from "./process/protocol-client.ts";
import { Switches } from "./process/switches.ts";
import { Downloads } from "./sessions/downloads.ts";
import { Requests } from "./sessions/requests.ts";
import { ChromiumSessions } from "./sessions/session.ts";
import { ChromiumSystem } from "./system.ts";
import { ChromiumDialogs } from "./windows/dialogs.ts";
import { HeadlessWindows } from "./windows/headless-windows.ts";
import type { HostPageReport } from "./windows/host-page.ts";
import { ChromiumMenus } from "./windows/menus.ts";
import { ChromiumScreen } from "./windows/screen.ts";
import type { TellWindowState, WindowSystem } from "./windows/system-window.ts";
import type { ChromiumWindow } from "./windows/window.ts";
import { ChromiumWindows } from "./windows/windows.ts";
import { XServer } from "./x11/x-server.ts";
import { hiddenPosition, XWindows } from "./x11/x-windows.ts";

interface WindowOwner {
  receive(report: HostPageReport): void;
  tell: TellWindowState;
}

/** What the parts of the host share. */
export class ChromiumHost implements DesktopHost {
  readonly switches = new Switches();
  readonly pages = new Set<ChromiumPage>();
  /** Pages by the secret names of their calls. */
  readonly callers = new Map<string, ChromiumPage>();
  readonly frames = new Frames<ChromiumPage>();
  readonly focus = new Focus<ChromiumWindow, ChromiumPage>();
  readonly openedWindows = new OpenedWindows();
  readonly processes = new Processes();
  /** Windows and pages can be made before it is there. */
  readonly browser: Promise<Browser>;
  private startedBrowser: Browser | null = null;
  private setBrowser: (browser: Browser) => void = () => {};
  private windowSystem: WindowSystem = new HeadlessWindows();
  private prepared: ReturnType<ChromiumHost["prepareWindow"]> | null = null;
  private lastId = 0;

  readonly app: ChromiumApp;
  readonly ipc = new IpcRegistry();
  readonly images = images;
  readonly screen = new ChromiumScreen();
  readonly sessions: ChromiumSessions;
  readonly windows = new ChromiumWindows(this);
  readonly dialogs = new ChromiumDialogs(this.windows.open);
  readonly system = new ChromiumSystem(
    (script) => this.runInHostPage(script),
    (html, options) => printToPdf(html, options, this),
    new SystemKeys(
      () => !this.options.headless,
      () => this.windowSystem.openChords?.(),
    ),
    new Notices(() => this.browser),
  );
  readonly keys = new ChromiumKeys(this.pages);
  readonly menus = new ChromiumMenus(this);
  readonly updates: UpdateClient | null;
  readonly savedFiles: DownloadFolder;
  readonly downloads: Downloads;
  private readonly requests: Requests;

  constructor(private readonly options: HostOptions) {
    this.browser = new Promise((resolve) => {
      this.setBrowser = resolve;
    });
    this.app = new ChromiumApp(this, options);
    this.savedFiles = new DownloadFolder(this.app);
    this.downloads = new Downloads(this, this.savedFiles);
    this.updates = options.updates ? new UpdateClient(this.app, options.updates) : null;
    this.sessions = new ChromiumSessions(
      () => this.requests.applyRules(),
      (partition) => this.windows.openUnseen(partition),
    );
    const codec = createValueCodec();
    this.requests = new Requests(
      this.sessions,
      this.pages,
      this.frames,
      (...request) => this.startedBrowser?.takeFirstRequest(...request) ?? false,
      this.openedWindows,
      (secret, channels) => {
        const page = this.callers.get(secret);
        // Any site can ask for such an address; what it sends is not even read.
        if (!page) return "";
        const asked = decodeURIComponent(channels).split(",");
        return codec.encode(asked.map((channel) => this.ipc.answerSync(page, channel)));
      },
    );
  }

  get reachesLoopback(): boolean {
    return this.options.reachesLoopback ?? !this.options.isPackaged;
  }

  get streamedAnswers() {
    return this.requests.largeAnswers;
  }

  get browserProgram(): string {
    return this.startedBrowser?.process.spawnfile ?? findBrowser();
  }

  serve(url: string, isDocument: boolean): Promise<Response> | null {
    return this.sessions.default.serve(url, isDocument);
  }

  nextId() {
    return ++this.lastId;
  }

  /** Rejects with one sentence that says what is missing. */
  async start(userData: string, userAgent: string): Promise<Browser> {
    mkdirSync(userData, { recursive: true });
    refuseFullDisk(userData);
    const display = this.options.headless ? null : findDisplay();
    if (!display) this.switches.set("headless", "new");
    // In a Wayland session Chromium would not come to the X server by itself.
    else this.switches.set("ozone-platform", "x11");
    const { x, y } = display ? hiddenPosition : { x: 0, y: 0 };
    this.switches.set("window-position", `${x},${y}`);
    if (userAgent) this.switches.set("user-agent", userAgent);
    if (this.reachesLoopback) this.switches.letPagesReachLoopback();

    // Pages may be led to this one place on the machine also where they may reach no other.
    const streams = await this.requests.largeAnswers.listen();
    this.switches.set("ip-address-space-overrides", `${streams}=public`);

    clearPageTraces(userData);
    const starting = Browser.start(userData, this.switches, browserEnvironment(userData));
    // Without an X server Chromium ends by itself, and the sentence about the display says more.
    starting.catch(() => {});
    // Its process is running after this turn, and starts while the rest is loaded.
    await setImmediate();
    if (display) this.windowSystem = await this.connectToDisplay(display);
    // Node.js loads this class at its first use, for which the first page would wait.
    await new Response("").arrayBuffer();
    const browser = await starting;
    try {
      await whileThereIsRoom(userData, this.prepare(browser));
    } catch (error) {
      // It would outlast the program, and keep the folder from every later start.
      endGroup(Number(browser.process.pid), "SIGKILL");
      throw error;
    }
    this.setBrowser(browser);
    // While it hangs, the program's keys can't act.
    new HangWatch(() => this.strangePageInUse, 2_000).start();
    // A page that waits, for a busy machine or at a breakpoint, is no page to be ended.
    const computingMs = ({ target }: ChromiumPage) => this.processes.computingMs(target.processId);
    new HangWatch(() => this.ownPageInUse, 6_000, computingMs).start();
    return browser;
  }

  /** Resolves when windows can be made. */
  private async prepare(browser: Browser) {
    this.startedBrowser = browser;
    this.prepared = this.prepareWindow(browser);
    this.prepared.opened.catch(() => {});
    const { browser: session } = browser.devTools;
    this.frames.followBrowser(session);
    this.openedWindows.followBrowser(session);
    this.downloads.follow(session);
    session.on("Target.targetCrashed", (event) => {
      const page = [...this.pages].find(({ target }) => target.id === event.targetId);
      page?.target.crash(pageGone(event));
    });
    await this.requests.follow(session);
    await Promise.race([this.windowSystem.hasScale, this.prepared.opened]);
  }

  /** Null while the user works in one of the program's own. */
  private get strangePageInUse(): ChromiumPage | null {
    const { page } = this.focus;
    return page && page.options.bridge === undefined && !page.isCrashed() ? page : null;
  }

  /** Whoever looks into it may have halted it. */
  private get ownPageInUse(): ChromiumPage | null {
    const page = this.focus.window?.page;
    const isWatched = page?.options.bridge !== undefined && !page.isCrashed();
    return isWatched && !page.isDevToolsOpened() ? page : null;
  }

  /** The first window is on its way before anybody asks for it: a start is all about that one. */
  async openWindow(receive: (report: HostPageReport) => void, tell: TellWindowState) {
    const browser = await this.browser;
    const { prepared } = this;
    this.prepared = null;
    const { owner, opened } = prepared ?? this.prepareWindow(browser);
    Object.assign(owner, { receive, tell });
    return opened;
  }

  private prepareWindow(browser: Browser) {
    const owner: WindowOwner = { receive() {}, tell() {} };
    const opened = this.windowSystem.adopt(
      () => browser.openWindow((report) => owner.receive(report), !this.options.headless),
      (change) => owner.tell(change),
    );
    return { owner, opened };
  }

  private async runInHostPage(script: string): Promise<unknown> {
    const window = this.focus.window ?? [...this.windows.open][0];
    if (!window) throw new Error("No window is open.");
    return window.link.evaluate(script);
  }

  private async connectToDisplay(display: string): Promise<WindowSystem> {
    try {
      const [screen, windows] = await Promise.all([XServer.connect(), XServer.connect()]);
      await this.screen.follow(screen);
      return await XWindows.open(windows, this.screen, programId(this.app.name));
    } catch {
      throw new Error(`No X server answers on the display ${display}, which DISPLAY names.`);
    }
  }
}
