import type { ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { DevTools, DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { PageGone, Rect } from "../../contract.ts";
import { muteBrowserKeys, muteZoomWheel } from "../keys/key-agent.ts";
import { scriptOf } from "../pages/injected.ts";
import { programPath, standInPath } from "../pages/page-bridge.ts";
import { installPageDialogs } from "../pages/page-dialog.ts";
import { installFetchGate } from "../sessions/fetch-gate.ts";
import { installSignIn } from "../sessions/sign-in.ts";
import { installDialogPlaces } from "../windows/dialog-places.ts";
import { installFullScreen } from "../windows/full-screen.ts";
import { type HostPageReport, runHostPage } from "../windows/host-page.ts";
import { type HostPageServer, serveHostPage } from "../windows/host-page-server.ts";
import { installQuestionCards } from "../windows/question-card.ts";
import type { LaunchedWindow } from "../windows/system-window.ts";
import { startOwnBrowser } from "./own-browser.ts";
import type { Switches } from "./switches.ts";

/** Any id of the right form will do, as long as it never changes. */
const appId = "isolated-app://a4dqobyha4dqobyha4dqobyha4dqobyha4dqobyha4dqobyha4dqaaac/";
const appOrigin = appId.slice(0, -1);

/** A page that was allowed a camera has it by then. */
const takingMs = 300;

/** The origin of the empty documents in which pages of strangers begin. */
export const beginningOrigin = "https://frame.invalid";

/** The empty document of a frame that nobody looks for. */
export const beginningAddress = `${beginningOrigin}${programPath}beginning/frame`;

const grants: Protocol.Browser.PermissionType[] = [
  "windowManagement",
  "audioCapture",
  "videoCapture",
  "geolocation",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "notifications",
  "midi",
];

const crashReasons: Record<string, PageGone["reason"]> = {
  killed: "killed",
  normal: "clean-exit",
};

export function pageGone({ status, errorCode }: Protocol.Target.TargetCrashedEvent): PageGone {
  return { reason: crashReasons[status] ?? "crashed", exitCode: errorCode };
}

export interface HostWindow extends LaunchedWindow {
  session: DevToolsSession;
  close(): void;
}

/** A frame that the host page is to make. */
export interface AwaitedFrame {
  /** Of its first, empty document. */
  address: string;
  found: Promise<{ targetId: string; session: DevToolsSession }>;
}

/** The running Chromium: opens windows that show the host page, and finds the pages in them. */
export class Browser {
  /** Frames by the address that they begin with. */
  private readonly awaitedFrames = new Map<string, (targetId: string) => void>();
  private installed: Promise<void> | null = null;
  private devicesFree: Promise<void> = Promise.resolve();

  private constructor(
    readonly devTools: DevTools,
    readonly process: ChildProcess,
    private readonly server: HostPageServer,
  ) {}

  static async start(userData: string, switches: Switches, environment: Record<string, string>) {
    const server = await serveHostPage();
    switches.set("host-resolver-rules", server.resolverRule);
    const args = switches.toArguments();
    const { devTools, process } = await startOwnBrowser(userData, args, environment);
    const browser = new Browser(devTools, process, server);
    process.once("exit", () => server.close());
    devTools.browser.tell("Target.setDiscoverTargets", { discover: true });
    browser.grant();
    return browser;
  }

  /** Resolves when frames can be put into the window's page. */
  async openWindow(
    receive: (report: HostPageReport) => void,
    hasUser: boolean,
  ): Promise<HostWindow> {
    const { browser } = this.devTools;
    const { targetId } = await this.launch();
    const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId });
    const { session, pageId } = await this.attachToHostPage(targetId);
    let tellReady = () => {};
    const nextReady = () =>
      new Promise<void>((resolve) => {
        tellReady = resolve;
      });
    session.on("Runtime.bindingCalled", ({ payload }) => {
      const report: HostPageReport = JSON.parse(payload);
      if (report.type !== "ready") return receive(report);
      isReloading = false;
      // Chromium closes without a question what the user has never been in.
      session.tell("Runtime.evaluate", { expression: "0", userGesture: true });
      tellReady();
    });
    // Whoever asks the developer tools' protocol to reload a page in the window would reload the window.
    let isReloading = false;
    session.on("Page.frameStartedNavigating", () => {
      isReloading = true;
    });
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return;
      session.tell("Page.handleJavaScriptDialog", { accept: false });
      receive({ type: isReloading ? "reload" : "close" });
      isReloading = false;
    });
    session.tell("Page.enable");
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", { name: "hostReport" });
    const dialogs = hasUser ? [installDialogPlaces, installQuestionCards, installPageDialogs] : [];
    const keys = [muteBrowserKeys, muteZoomWheel];
    const parts = [...keys, installFullScreen, ...dialogs, installSignIn, runHostPage];
    const gate = scriptOf(installFetchGate, standInPath);
    const source = [gate, ...parts.map((run) => scriptOf(run))].join(";");
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source, runImmediately: true });
    await nextReady();

    const stopWatching = browser.on("Target.targetCrashed", (event) => {
      if (event.targetId !== pageId) return;
      receive({ type: "crashed", details: pageGone(event), isBack: nextReady() });
      session.tell("Page.reload", {});
    });
    session.ended.then(stopWatching);
    const setBounds = (bounds: Protocol.Browser.Bounds) =>
      browser.tell("Browser.setWindowBounds", { windowId, bounds });
    return {
      session,
      setBounds: ({ x: left, y: top, width, height }: Rect) =>
        setBounds({ left, top, width, height }),
      setFullScreen: (on) => setBounds({ windowState: on ? "fullscreen" : "normal" }),
      close: () => this.closeTarget(targetId),
    };
  }

  awaitFrame(origin: string): AwaitedFrame {
    const address = `${origin}${programPath}${randomUUID()}/frame`;
    return { address, found: this.findFrame(address) };
  }

  /** The page of a frame, as soon as the host page has made the frame. */
  private async findFrame(address: string) {
    const targetId = await new Promise<string>((resolve) =>
      this.awaitedFrames.set(address, resolve),
    );
    return { targetId, session: await this.attach(targetId) };
  }

  /** False for a request that is no frame's first one. */
  takeFirstRequest(url: string, targetId: string): boolean {
    if (url === beginningAddress) return true;
    const find = this.awaitedFrames.get(url);
    this.awaitedFrames.delete(url);
    find?.(targetId);
    return find !== undefined;
  }

  detach(session: DevToolsSession) {
    const { sessionId } = session;
    this.devTools.browser.tell("Target.detachFromTarget", { sessionId });
  }

  closeTarget(targetId: string) {
    this.devTools.browser.tell("Target.closeTarget", { targetId });
  }

  async openDevTools(targetId: string, panelId: string): Promise<string> {
    const opened = await this.devTools.browser.send("Target.openDevTools", { targetId, panelId });
    return opened.targetId;
  }

  targetClosed(id: string): Promise<void> {
    return new Promise((resolve) => {
      const stop = this.devTools.browser.on("Target.targetDestroyed", ({ targetId }) => {
        if (targetId !== id) return;
        stop();
        resolve();
      });
    });
  }

  close() {
    this.devTools.browser.tell("Browser.close");
  }

  private async launch() {
    const { browser } = this.devTools;
    try {
      return await browser.send("PWA.launch", { manifestId: appId });
    } catch {
      // The first start with this user-data folder, in which several windows may come at once.
      this.installed ??= this.install();
      await this.installed;
      return browser.send("PWA.launch", { manifestId: appId });
    }
  }

  /** Never uninstall it: that deletes all partitions. */
  private async install() {
    const installUrlOrBundleUrl = this.server.installOrigin;
    try {
      await this.devTools.browser.send("PWA.install", { manifestId: appId, installUrlOrBundleUrl });
    } catch (error) {
      this.installed = null;
      throw error;
    }
    this.grant();
  }

  /**
   * Chromium doesn't name the device that a page asks for, and gives it what the host page may use. So that changes
   * with each page that asks, one after the other.
   */
  lendDevices(devices: Record<"camera" | "microphone", boolean>): Promise<void> {
    const { browser } = this.devTools;
    const lent = this.devicesFree.then(async () => {
      for (const [name, isAllowed] of Object.entries(devices)) {
        const setting = isAllowed ? "granted" : "denied";
        await browser.send("Browser.setPermission", {
          origin: appOrigin,
          permission: { name },
          setting,
        });
      }
    });
    this.devicesFree = lent.then(
      () => wait(takingMs),
      () => {},
    );
    return lent;
  }

  /** Without it the window gets a title bar, and pages in it are refused whatever is answered. */
  private grant() {
    const asked = { origin: appOrigin, permissions: grants };
    this.devTools.browser.tell("Browser.grantPermissions", asked);
  }

  /** A launch answers the window's tab; the page is a target below it. */
  private async attachToHostPage(tabId: string) {
    const tab = await this.attach(tabId);
    return new Promise<{ session: DevToolsSession; pageId: string }>((resolve) => {
      tab.on("Target.attachedToTarget", ({ sessionId, targetInfo }) =>
        resolve({ session: this.devTools.session(sessionId), pageId: targetInfo.targetId }),
      );
      const options = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
      tab.tell("Target.setAutoAttach", options);
    });
  }

  async attach(targetId: string): Promise<DevToolsSession> {
    const { sessionId } = await this.devTools.browser.send("Target.attachToTarget", {
      targetId,
      flatten: true,
    });
    return this.devTools.session(sessionId);
  }
}
