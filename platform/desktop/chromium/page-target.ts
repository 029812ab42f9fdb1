import { randomUUID } from "node:crypto";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";
import { fromPageUrl } from "#shared/url/scheme-url.ts";
import type { ConsoleLevel, Cookie, PageGone, Point, WindowDisposition } from "../contract.ts";
import { createValueCodec } from "../values.ts";
import type { DevToolsSession } from "./devtools.ts";
import { answerFilePaths, pathForFile } from "./file-paths.ts";
import { followForeignFrames } from "./foreign-frames.ts";
import type { ChromiumHost } from "./host.ts";
import type { HostPageReport } from "./host-page.ts";
import { scriptOf } from "./injected.ts";
import { type KeyReport, muteBrowserKeys } from "./key-agent.ts";
import type { ChromiumPage } from "./page.ts";
import { agentWorld, type PageReport, runPageAgent, runPointerAgent } from "./page-agent.ts";
import {
  bridgeSource,
  type PageCall,
  type ProgramCall,
  programPath,
  runBridgeRelay,
} from "./page-bridge.ts";
import { PageKeys } from "./page-keys.ts";
import type { StorageAccess } from "./session.ts";

type Commands = ProtocolMapping.Commands;

const frameOrigin = "https://frame.invalid";

/**
 * The empty document that a page begins with comes from its first address's origin: another one
 * would mean another process. A site's service worker could answer in our place, so this is only
 * for origins of this machine.
 */
function firstOrigin(url: string | null): string {
  const isOwn = /^https?:\/\/([^/]+\.invalid|localhost|127\.0\.0\.1)(:\d+)?\//.test(url ?? "");
  return url && isOwn ? new URL(url).origin : frameOrigin;
}

const codec = createValueCodec();

const dispositions: Record<string, WindowDisposition> = {
  new_foreground_tab: "foreground-tab",
  new_background_tab: "background-tab",
  new_window: "new-window",
  new_popup: "new-window",
};

const consoleLevels: Record<string, ConsoleLevel> = {
  debug: "debug",
  warning: "warning",
  error: "error",
  assert: "error",
};

async function setCookie(session: DevToolsSession, cookie: Cookie) {
  const { expirationDate: expires, sameSite, ...rest } = cookie;
  const names = { no_restriction: "None", lax: "Lax", strict: "Strict" } as const;
  const options = { ...rest, expires, sameSite: sameSite && names[sameSite] };
  await session.send("Network.setCookie", options);
}

/** Chromium's side of a page: its process, and what it reports. */
export class PageTarget {
  /** What is asked of the page before Chromium has made it waits, in order. */
  session: Promise<DevToolsSession>;
  id = "";
  title = "";
  hasCrashed = false;
  isAudible = false;
  devToolsId: string | null = null;
  private readonly secret = randomUUID();
  private storage: StorageAccess | null = null;
  private agentContext = 0;
  private followsPointer = false;
  readonly keys: PageKeys;

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {
    host.secrets.set(this.secret, page);
    this.keys = new PageKeys(host.keys.scriptFor(page));
    this.session = this.open();
    // Every use of it has its own answer to a window that closes meanwhile.
    this.session.catch(() => {});
  }

  /** 0 while it is looked up. */
  get processId(): number {
    return this.host.processes.idOf(this.id, this.session);
  }

  tell<Method extends keyof Commands>(method: Method, ...params: Commands[Method]["paramsType"]) {
    this.session.then((session) => session.tell(method, ...params)).catch(() => {});
  }

  /** Runs one of our functions in the page, as if the user had caused it. */
  async run<Args extends unknown[]>(run: (...args: Args) => unknown, ...args: Args) {
    const session = await this.session;
    const options = { userGesture: true, awaitPromise: true };
    await session.send("Runtime.evaluate", { expression: scriptOf(run, ...args), ...options });
  }

  async openSession(): Promise<DevToolsSession> {
    await this.session;
    return (await this.host.browser).attach(this.id);
  }

  async send(call: ProgramCall) {
    const session = await this.session.catch(() => null);
    if (this.hasCrashed) return;
    session?.tell("Runtime.callFunctionOn", {
      functionDeclaration: "(text) => deliver(text)",
      executionContextId: this.agentContext,
      arguments: [{ value: codec.encode(call) }],
    });
  }

  followPointer() {
    if (this.followsPointer) return;
    this.followsPointer = true;
    const source = scriptOf(runPointerAgent);
    this.tell("Page.addScriptToEvaluateOnNewDocument", {
      source,
      worldName: agentWorld,
      runImmediately: true,
    });
  }

  async openDevTools(panelId: string) {
    this.devToolsId = "";
    await this.session;
    this.devToolsId = await (await this.host.browser).openDevTools(this.id, panelId, () => {
      this.devToolsId = null;
      this.page.fire("devtools-closed");
    });
    this.page.fire("devtools-opened");
  }

  async closeDevTools() {
    if (this.devToolsId) (await this.host.browser).closeTarget(this.devToolsId);
  }

  crash(details: PageGone) {
    if (this.hasCrashed) return;
    this.hasCrashed = true;
    this.page.loads.end();
    this.page.fire("render-process-gone", details);
    this.host.app.fire("render-process-gone", this.page, details);
  }

  /** Its view moves to another window, where it needs a new page. */
  reopen() {
    const { page } = this;
    const url = page.loads.url;
    this.leave();
    this.session = this.open();
    this.session.catch(() => {});
    if (url) page.loads.load(url).catch(() => {});
  }

  end() {
    this.host.secrets.delete(this.secret);
    this.leave();
  }

  private leave() {
    this.host.frames.forgetPage(this.page);
    if (this.storage) this.page.session.leave(this.storage);
  }

  /** What the window's host page has seen of the page. */
  receive(report: Extract<HostPageReport, { id: number }>) {
    const { page } = this;
    switch (report.type) {
      case "load-failed":
        page.loads.fail(report, report.isMainFrame);
        break;
      case "audible":
        this.isAudible = report.isAudible;
        break;
      case "window-open": {
        const disposition = dispositions[report.disposition] ?? "other";
        const url = fromPageUrl(report.url);
        const decision = page.decideWindowOpen({ url, disposition });
        if (decision === "allow") this.host.windows.openFor(page, report.url);
        break;
      }
      case "permission": {
        const origin = URL.canParse(report.url) ? new URL(report.url).origin : report.url;
        const { permission, request } = report;
        const isAllowed = page.session.allows({ page, origin, permission });
        page.place.window.link.call("answerPermission", request, isAllowed);
        break;
      }
      default:
        page.fire(report.type);
    }
  }

  private async open(): Promise<DevToolsSession> {
    const { page, host } = this;
    const browser = await host.browser;
    const address = `${firstOrigin(page.loads.nextUrl)}${programPath}frame/${page.id}`;
    const found = browser.findFrame(address);
    const { link, layout } = page.place.window;
    link.call("create", page.id, page.session.partition, address);
    // A frame that was placed before it was there lies nowhere.
    layout.forget(page.id);
    layout.change();
    const { targetId, session } = await found;
    this.id = targetId;
    host.frames.followPage(page, session, targetId);
    this.follow(session);
    await this.prepare(session);
    page.loads.follow(session, targetId);
    this.storage = {
      setCookie: (cookie) => setCookie(session, cookie),
      clearStorage: async () => {
        await page.place.window.link.call("clearData", page.id);
      },
    };
    await page.session.join(this.storage);
    return session;
  }

  /** A page that loads before all this is done could run without its bridge. */
  private async prepare(session: DevToolsSession) {
    const { bridge, mainWorldScripts = [] } = this.page.options;
    const scripts: [source: string, world?: string][] = [];
    if (bridge !== undefined) {
      scripts.push([scriptOf(runBridgeRelay, this.secret), agentWorld]);
      scripts.push([bridgeSource(bridge, this.secret)]);
    }
    for (const script of mainWorldScripts) scripts.push([script]);
    const { devTools } = await this.host.browser;
    await Promise.all([
      this.watchDocuments(session),
      followForeignFrames(devTools, session, (frame) => {
        frame.on("Runtime.bindingCalled", ({ payload }) =>
          this.receiveReport(JSON.parse(payload), false),
        );
        return this.watchDocuments(frame);
      }),
      bridge?.includes(pathForFile) && answerFilePaths(session, () => this.devToolsId !== null),
      ...scripts.map(([source, worldName]) =>
        session.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName }),
      ),
    ]);
  }

  /** What all documents have, those of embedded pages too. */
  private async watchDocuments(session: DevToolsSession) {
    const scripts = [scriptOf(muteBrowserKeys), scriptOf(runPageAgent)];
    await Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: "hostReport", executionContextName: agentWorld }),
      this.keys.follow(session),
      ...scripts.map((source) =>
        session.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: agentWorld }),
      ),
    ]);
  }

  private follow(session: DevToolsSession) {
    session.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.name !== agentWorld || context.auxData?.frameId !== this.id) return;
      this.agentContext = context.id;
      this.hasCrashed = false;
    });
    session.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
      const isMainFrame = executionContextId === this.agentContext;
      if (!payload.startsWith("[")) this.receiveReport(JSON.parse(payload), isMainFrame);
      else if (isMainFrame) this.receiveCall(codec.decode(payload) as PageCall);
    });
    session.on("Runtime.consoleAPICalled", ({ type, args, stackTrace }) => {
      const text = args.map(({ value, description }) => String(value ?? description)).join(" ");
      const [frame] = stackTrace?.callFrames ?? [];
      const line = (frame?.lineNumber ?? -1) + 1;
      const level = consoleLevels[type] ?? "info";
      this.page.fire("console-message", level, text, fromPageUrl(frame?.url ?? ""), line);
      // Otherwise what was logged could never be freed.
      if (args.some(({ objectId }) => objectId)) {
        session.tell("Runtime.releaseObjectGroup", { objectGroup: "console" });
      }
    });
  }

  /** An embedded page knows its own place in it only. */
  private pointerInPage(): Point {
    const pointer = this.host.screen.cursorPoint();
    const corner = this.page.place.getPosition();
    return { x: pointer.x - corner.x, y: pointer.y - corner.y };
  }

  private async receiveCall(call: PageCall) {
    const { ipc } = this.host;
    if (call[0] === "message") return ipc.takeMessage(this.page, call[1], call[2]);
    const [, id, channel, values] = call;
    try {
      this.send(["answer", id, await ipc.answerRequest(this.page, channel, values)]);
    } catch (error) {
      this.send(["failure", id, error instanceof Error ? error.message : String(error)]);
    }
  }

  private receiveReport(report: PageReport | KeyReport, isMainFrame: boolean) {
    const { page, host } = this;
    switch (report.type) {
      case "document":
        this.title = "";
        page.loads.tellArrival(report.status);
        break;
      case "title":
        this.title = report.title;
        page.fire("page-title-updated", report.title);
        break;
      case "theme-color":
        page.fire("theme-color", report.color);
        break;
      case "focus":
        host.focus.givePage(page.place.window, page);
        break;
      case "key":
        host.keys.receive(page, report);
        break;
      case "mouse-down":
        host.screen.notePointer({ x: report.x, y: report.y });
        page.fire("mouse-down");
        break;
      case "link":
        page.loads.asksToLeave(report.url, isMainFrame, page.loads.url);
        break;
      case "pointer":
        page.fire("input-event", report.event, report.x, report.y);
        break;
      case "context-menu":
        page.fire("context-menu", { ...report.details, ...(!isMainFrame && this.pointerInPage()) });
        break;
      case "drag":
        page.place.window.drag(report);
    }
  }
}
