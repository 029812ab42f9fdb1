import { basename } from "node:path";
import type {
  Image,
  PageDebugger,
  PageEvents,
  PageFrame,
  PageHistory,
  PageOptions,
  Rect,
  Session,
  Size,
  SyntheticMouseEvent,
  WebContents,
  WindowOpenHandler,
  WindowOpenRequest,
} from "../contract.ts";
import { blankImage } from "../images.ts";
import { Listeners } from "../listeners.ts";
import type { Memory } from "./host.ts";
import { type Call, Noted, NotedEmitter } from "./noted.ts";
import { PageLoads } from "./page-loads.ts";
import { MemoryTransport } from "./transport.ts";
import type { MemoryWindow } from "./window.ts";

/** The window or the view that shows a page. */
export interface PagePlace {
  /** Changes when a view moves to another window. */
  window: MemoryWindow;
  getSize(): Size;
  close(): void;
}

/** Pages are no processes here, but each has a number of its own. */
const firstProcessId = 10_000;

export class MemoryPage extends NotedEmitter<PageEvents> implements WebContents {
  readonly id: number;
  readonly processId: number;
  readonly role: string;
  readonly session: Session;
  readonly debugger: PageDebugger;
  onForeignFrame: WebContents["onForeignFrame"] = null;
  onObjection: WebContents["onObjection"] = null;
  readonly transport: MemoryTransport;
  private readonly loads: PageLoads;
  private title = "";
  private hasCrashed = false;
  private hasFailed = false;
  private hasDevTools = false;
  private isMuted = false;
  private isAudible = false;
  private readonly isOpened: boolean;
  private zoom = 1;
  private hasMachine = false;
  private decideWindowOpen: WindowOpenHandler = () => "deny";

  constructor(
    private readonly memory: Memory,
    readonly options: PageOptions,
    readonly place: PagePlace,
  ) {
    super(memory.calls);
    this.id = memory.nextId();
    this.processId = firstProcessId + this.id;
    this.role = options.role;
    this.isOpened = memory.openedWindows.delete(options.opened ?? "");
    const session = options.partition
      ? memory.sessions.fromPartition(options.partition)
      : memory.sessions.default;
    this.session = session;
    this.debugger = new MemoryDebugger(memory.calls, (method, params) =>
      memory.answers.protocol(this, method, params),
    );
    this.transport = new MemoryTransport(memory.ipc, this);
    this.loads = new PageLoads(this, session);
    this.#followEvents();
    memory.pages.add(this);
  }

  isDestroyed() {
    return this.isGone;
  }

  isFilledByOpener() {
    return this.isOpened;
  }

  isLeftToOpener() {
    return false;
  }

  isCrashed() {
    return this.hasCrashed;
  }

  isErrorPage() {
    return this.hasFailed;
  }

  isPosted() {
    return false;
  }

  isLoading() {
    return this.loads.isRunning;
  }

  isLoadingMainFrame() {
    return this.loads.isRunning;
  }

  getURL() {
    return this.loads.url;
  }

  getTitle() {
    return this.title;
  }

  loadURL(url: string) {
    return this.loads.load(url);
  }

  reload() {
    this.loads.move(0);
  }

  reloadIgnoringCache() {
    this.loads.move(0);
  }

  endProcess() {
    this.fire("render-process-gone", { reason: "crashed", exitCode: 1 });
  }

  stop() {
    this.loads.abort();
  }

  canGoBack() {
    return this.loads.canMove(-1);
  }

  canGoForward() {
    return this.loads.canMove(1);
  }

  goBack() {
    this.loads.move(-1);
  }

  goForward() {
    this.loads.move(1);
  }

  async readHistory(): Promise<PageHistory> {
    return this.loads.history;
  }

  restoreHistory(history: PageHistory) {
    return this.loads.restore(history);
  }

  close() {
    this.place.close();
  }

  async executeJavaScript(code: string): Promise<unknown> {
    return this.memory.answers.script(this, code);
  }

  async insertCSS() {}

  async frames(): Promise<PageFrame[]> {
    const frame = {
      id: "main",
      executeJavaScript: async (code: string) => this.memory.answers.script(this, code),
      corner: async () => ({ x: 0, y: 0 }),
      chooseFiles: async () => {},
    };
    return [frame];
  }

  usedFrames() {
    return this.frames();
  }

  isUsed() {
    return true;
  }

  send(channel: string, ...values: unknown[]) {
    if (!this.isGone && !this.hasCrashed) this.transport.receive(channel, values);
  }

  focus() {
    this.memory.focus.givePage(this.place.window, this);
  }

  isFocused() {
    return this.memory.focus.page === this;
  }

  setName() {}
  setOpeningScript() {}

  setAutomated(on: boolean) {
    this.hasMachine = on;
  }

  isAutomated() {
    return this.hasMachine;
  }

  setAudioMuted(on: boolean) {
    this.isMuted = on;
  }

  isAudioMuted() {
    return this.isMuted;
  }

  isCurrentlyAudible() {
    return this.isAudible;
  }

  setZoom(factor: number) {
    this.zoom = factor;
  }

  getZoom() {
    return this.zoom;
  }

  sendInputEvent({ type, x, y }: SyntheticMouseEvent) {
    this.fire("input-event", type, x, y);
  }

  async capturePage(rect?: Rect): Promise<Image> {
    return blankImage(rect ?? this.place.getSize());
  }

  async printToPdf() {
    return new TextEncoder().encode("%PDF-");
  }

  async ask(text: string) {
    return this.memory.answers.agrees(text);
  }

  async question() {
    return this.memory.answers.questions[0] ?? null;
  }

  async answerQuestion() {
    return this.memory.answers.questions.shift() ?? null;
  }

  undo() {}
  redo() {}
  cut() {}
  copy() {}
  paste() {}
  pasteAndMatchStyle() {}
  selectAll() {}
  async copyImageAt() {}
  async downloadURL() {}

  async saveURL(url: string) {
    const { hostname, pathname } = new URL(url);
    if (hostname.endsWith(".invalid")) throw new Error(`${url}: NameNotResolved`);
    const file = this.memory.download(this, url, basename(pathname));
    await file.end(true);
    return file;
  }

  takePress() {
    return false;
  }

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.decideWindowOpen = handler;
  }

  setBackgroundThrottling() {}

  whilePainting<Result>(run: () => Promise<Result>) {
    return run();
  }

  getOSProcessId() {
    return this.processId;
  }

  openDevTools() {
    if (!this.hasDevTools) this.fire("devtools-opened");
  }

  closeDevTools() {
    if (this.hasDevTools) this.fire("devtools-closed");
  }

  isDevToolsOpened() {
    return this.hasDevTools;
  }

  inspectElement() {
    if (!this.hasDevTools) this.fire("devtools-opened");
  }

  async savePage() {}

  isBeingCaptured() {
    return false;
  }

  invalidate() {}

  /** For the test: the page wants to open a window. */
  askForWindow(request: WindowOpenRequest) {
    const decision = this.decideWindowOpen(request);
    if (decision === "keep" && request.opened) this.memory.openedWindows.add(request.opened);
    return decision;
  }

  #followEvents() {
    this.follow("did-start-loading", () => {
      this.loads.isRunning = true;
    });
    this.follow("did-stop-loading", () => {
      this.loads.isRunning = false;
    });
    this.follow("did-navigate", (url) => {
      this.loads.commit(url);
      this.title = "";
      this.hasCrashed = false;
      this.hasFailed = false;
      this.transport.forgetListeners();
    });
    this.follow("did-fail-load", (_errno, code, _url, isMainFrame) => {
      if (isMainFrame && code !== "ERR_ABORTED") this.hasFailed = true;
    });
    this.follow("did-navigate-in-page", (url) => this.loads.commit(url));
    this.follow("page-title-updated", (title) => {
      this.title = title;
    });
    this.follow("audible-changed", (isAudible) => {
      this.isAudible = isAudible;
    });
    this.follow("render-process-gone", (details) => {
      this.hasCrashed = true;
      this.memory.app.fire("render-process-gone", this, details);
    });
    this.follow("devtools-opened", () => {
      this.hasDevTools = true;
    });
    this.follow("devtools-closed", () => {
      this.hasDevTools = false;
    });
    this.follow("destroyed", () => {
      this.loads.abort();
      this.memory.focus.leavePage(this.place.window, this);
      this.memory.pages.delete(this);
      this.isGone = true;
    });
  }
}

/** The messages of a page's debugger come by `fire(page.debugger, "message", method, params)`. */
class MemoryDebugger extends Noted implements PageDebugger {
  private readonly listeners = new Listeners<{ message: [method: string, params: unknown] }>();
  private hasOwner = false;

  constructor(
    calls: Call[],
    private readonly answer: (method: string, params: object) => unknown,
  ) {
    super(calls);
  }

  attach() {
    if (this.hasOwner) throw new Error("Another debugger is attached to the page.");
    this.hasOwner = true;
  }

  detach() {
    this.hasOwner = false;
  }

  isAttached() {
    return this.hasOwner;
  }

  async send(method: string, params: object = {}): Promise<unknown> {
    return this.answer(method, params);
  }

  on(listener: (method: string, params: unknown) => void) {
    return this.listeners.add("message", listener);
  }

  fire(name: "message", method: string, params: unknown) {
    this.listeners.emit(name, method, params);
  }
}
