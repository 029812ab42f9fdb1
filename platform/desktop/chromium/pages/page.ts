import { writeFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type {
  Image,
  PageEvents,
  PageFrame,
  PageHistory,
  PageOptions,
  PageQuestion,
  PaperOptions,
  Point,
  Rect,
  SyntheticMouseEvent,
  TypedKey,
  WebContents,
  WindowOpenHandler,
} from "../../contract.ts";
import { PngImage } from "../../images.ts";
import { Listeners } from "../../listeners.ts";
import type { ChromiumHost } from "../host.ts";
import { FramePresses } from "../keys/frame-presses.ts";
import { typeAgain } from "../keys/typed-again.ts";
import type { ChromiumSession } from "../sessions/session.ts";
import type { ChromiumWindow } from "../windows/window.ts";
import { BesideWorld } from "./beside-world.ts";
import { originOf } from "./frames.ts";
import { LeaveQuestions } from "./leave-questions.ts";
import { PageCalls } from "./page-calls.ts";
import { ChromiumDebugger } from "./page-debugger.ts";
import { PageDocuments } from "./page-documents.ts";
import { PageLoads } from "./page-loads.ts";
import { PagePictures } from "./page-pictures.ts";
import { PageReports } from "./page-reports.ts";
import { PageSaving } from "./page-saving.ts";
import { PageTarget } from "./page-target.ts";
import { PageTools } from "./page-tools.ts";
import { evaluateValue } from "./page-values.ts";
import { printSnapshot } from "./print-to-pdf.ts";
import { throwWhenDestroyed } from "./throw-when-destroyed.ts";

/** The window or the view that shows a page. */
export interface PagePlace {
  /** Changes when a view moves to another window. */
  window: ChromiumWindow;
  close(): void;
  /** Where the page's top left corner lies on the screen. */
  getPosition(): Point;
  /** Whether the page paints also where nobody sees it. */
  setPainting(on: boolean): void;
  /** Runs something that needs the page to be painted. */
  whilePainting<Result>(run: () => Promise<Result>): Promise<Result>;
}

/** A document that hangs tells nothing. */
const longestTellMs = 500;

const controlKey = 2;
const shiftKey = 8;

/** An editor with a history of its own takes this key. Of the command it would not hear. */
const undoKey = { key: "z", code: "KeyZ", windowsVirtualKeyCode: 90, modifiers: controlKey };

export class ChromiumPage implements WebContents {
  readonly id: number;
  readonly role: string;
  readonly session: ChromiumSession;
  readonly debugger: ChromiumDebugger;
  onForeignFrame: WebContents["onForeignFrame"] = null;
  onObjection: WebContents["onObjection"] = null;
  readonly loads: PageLoads;
  readonly leaving: LeaveQuestions;
  readonly calls: PageCalls;
  readonly reports: PageReports;
  readonly tools: PageTools;
  readonly pictures: PagePictures;
  readonly saving: PageSaving;
  readonly presses: FramePresses;
  readonly beside: BesideWorld;
  readonly documents: PageDocuments;
  readonly target: PageTarget;
  private readonly listeners = new Listeners<PageEvents>();
  private isGone = false;
  private isMuted = false;
  private zoom = 1;
  private name = "";
  /** What was typed while the page hung, and for which site. */
  private readonly waitingKeys: TypedKey[] = [];
  private waitingFor: string | null = null;
  decideWindowOpen: WindowOpenHandler = () => "deny";

  constructor(
    private readonly host: ChromiumHost,
    readonly options: PageOptions,
    readonly place: PagePlace,
  ) {
    this.id = host.nextId();
    this.role = options.role;
    this.presses = new FramePresses(options.bridge !== undefined);
    this.session = options.partition
      ? host.sessions.fromPartition(options.partition)
      : host.sessions.default;
    this.loads = new PageLoads(this);
    this.leaving = new LeaveQuestions(this);
    this.calls = new PageCalls(host, this);
    this.reports = new PageReports(host, this);
    this.tools = new PageTools(host, this);
    this.pictures = new PagePictures(host, this);
    this.saving = new PageSaving(host, this);
    this.beside = new BesideWorld(
      options.besideScripts,
      (text) => this.fire("told", text),
      (frameId) => this.presses.note(frameId === this.target.id ? null : frameId),
    );
    this.on("did-stop-loading", () => this.isErrorPage() || this.beside.endOpening());
    this.documents = new PageDocuments(this, this.session.worlds);
    this.target = new PageTarget(host, this);
    this.debugger = this.debuggerOf(() => this.target.openSession());
    host.pages.add(this);
    this.session.countPage(1);
  }

  private debuggerOf(open: () => Promise<DevToolsSession>) {
    const { host } = this;
    return new ChromiumDebugger(open, async (session) => (await host.browser).detach(session));
  }

  async meetForeignFrame(frameId: string) {
    const open = async () => (await this.host.browser).attach(frameId);
    await this.onForeignFrame?.(this.debuggerOf(open));
  }

  on<Name extends keyof PageEvents>(name: Name, listener: (...values: PageEvents[Name]) => void) {
    if (name === "input-event") this.target.followPointer();
    return this.listeners.add(name, listener);
  }

  fire<Name extends keyof PageEvents>(name: Name, ...values: PageEvents[Name]) {
    if (!this.isGone) this.listeners.emit(name, ...values);
  }

  isDestroyed() {
    return this.isGone;
  }

  isFilledByOpener() {
    return this.target.isFilled;
  }

  isLeftToOpener() {
    const { isFilled, isOpened } = this.target;
    return isOpened && !isFilled && this.loads.url === "";
  }

  isCrashed() {
    return this.target.hasCrashed;
  }

  isErrorPage() {
    return this.loads.isErrorPage;
  }

  isPosted() {
    return this.loads.isPosted;
  }

  isLoading() {
    return this.loads.isLoading;
  }

  isLoadingMainFrame() {
    return this.loads.isLoadingMainFrame;
  }

  getURL() {
    return this.loads.url;
  }

  getTitle() {
    return this.reports.title;
  }

  loadURL(url: string) {
    this.reports.endQuestions();
    return this.loads.load(url);
  }

  reload() {
    this.reports.endQuestions();
    if (!this.loads.url) return;
    this.loads.expectReload();
    this.place.window.link.call("reload", this.id);
  }

  reloadIgnoringCache() {
    const nothing = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 };
    this.target.tell("Network.enable", nothing);
    this.target.tell("Network.setCacheDisabled", { cacheDisabled: true });
    this.reload();
    const stop = this.on("did-stop-loading", () => {
      stop();
      this.target.tell("Network.disable");
    });
  }

  endProcess() {
    this.target.tell("Page.crash");
  }

  stop() {
    this.target.tell("Page.stopLoading");
  }

  canGoBack() {
    return this.loads.history.canMove(-1);
  }

  canGoForward() {
    return this.loads.history.canMove(1);
  }

  goBack() {
    this.reports.endQuestions();
    this.loads.move(-1);
  }

  goForward() {
    this.reports.endQuestions();
    this.loads.move(1);
  }

  async readHistory(): Promise<PageHistory> {
    await this.loads.history.read(await this.target.session);
    return this.loads.history.all;
  }

  restoreHistory(history: PageHistory) {
    this.reports.endQuestions();
    return this.loads.restore(history);
  }

  close() {
    this.place.close();
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return evaluateValue(await this.target.session, code, userGesture);
  }

  async insertCSS(css: string) {
    await this.target.run((text) => {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(text);
      document.adoptedStyleSheets.push(sheet);
    }, css);
  }

  async frames(): Promise<PageFrame[]> {
    await this.target.session;
    return this.beside.frames();
  }

  async usedFrames(): Promise<PageFrame[]> {
    await this.target.session;
    return this.beside.frames((frameId) => frameId === null || this.presses.isUsed(frameId));
  }

  isUsed(): boolean {
    return this.presses.isUsed();
  }

  send(channel: string, ...values: unknown[]) {
    if (!this.isGone) this.calls.send(["event", channel, values]);
  }

  focus() {
    const isElsewhere = !this.isFocused() && this.place.window.keyboardPage !== this;
    this.host.focus.givePage(this.place.window, this);
    this.takeKeyboard(isElsewhere);
    this.reports.offerToSignIn();
  }

  /** In a document that just then takes the place of another, neither key nor pointer would do anything any more. */
  takeKeyboard(isElsewhere: boolean) {
    this.loads.betweenDocuments(() => {
      const { focus } = this.host;
      const { window } = this.place;
      if ((focus.pageOf(window) ?? window.page) !== this) return;
      window.layout.flush();
      this.reports.noteGiven(isElsewhere);
      window.keyboardPage = this;
      window.keyboardGivenAt = performance.now();
      const waitsForTurn = this.host.keys.waitsForTurn(this);
      const lead = () => window.link.call("focus", this.id, isElsewhere, waitsForTurn);
      if (window.hostPageKeepsKeys) window.returnKeysOfHostPage(lead).catch(lead);
      else lead();
    });
  }

  /**
   * Another document is about to come. Chromium would drop what this one has told last, such as the keys that a terminal has
   * got, if the program is busy.
   */
  async hearOut() {
    const { loads, options, place, target } = this;
    if (options.bridge === undefined || !loads.url || target.hasCrashed) return;
    // By then the window keeps the next keys.
    const told = place.window.link.evaluate("0").then(() => target.keys.settle());
    await Promise.race([told.catch(() => {}), wait(longestTellMs, null, { ref: false })]);
  }

  /** The window takes a web page's keys meanwhile, so that those of the program act. The others wait for the page. */
  takeKeysWhileHanging() {
    if (this.options.bridge !== undefined) return;
    const { link } = this.place.window;
    if (this.waitingKeys.length === 0) this.waitingFor = originOf(this.loads.url);
    link.call("standIn", this.id, true);
    if (this.isFocused()) link.call("focus", this.id, false);
  }

  async returnWaitingKeys() {
    if (this.options.bridge !== undefined) return;
    const { window } = this.place;
    // The last of them come before the answer.
    await window.link.call("standIn", this.id, false);
    const keys = this.waitingKeys.splice(0);
    if (keys.length === 0) return;
    const origin = this.waitingFor;
    // Another may have taken its place, of which the program has not heard yet.
    const shown = await this.executeJavaScript("location.href").catch(() => "");
    if (originOf(String(shown)) === origin) typeAgain(await this.target.session, keys);
  }

  keepWhileHanging(key: TypedKey) {
    this.waitingKeys.push(key);
  }

  isFocused() {
    return this.host.focus.page === this;
  }

  /** Of the user. */
  notePress(frame: string | null) {
    this.presses.noteUser(frame);
    this.beside.letFileDialogs();
  }

  setAutomated(on: boolean) {
    this.presses.isByUser = !on;
    if (on) this.beside.setAutomated(true);
  }

  isAutomated() {
    return !this.presses.isByUser;
  }

  setAudioMuted(on: boolean) {
    if (this.isMuted === on) return;
    this.isMuted = on;
    this.place.window.link.call("setMuted", this.id, on);
  }

  isAudioMuted() {
    return this.isMuted;
  }

  setOpeningScript(source: string | null) {
    this.beside.setOpeningScript(source);
  }

  setName(name: string) {
    this.name = name;
    this.place.window.link.call("setName", this.id, name);
  }

  isCurrentlyAudible() {
    return this.reports.isAudible;
  }

  setZoom(factor: number) {
    if (this.zoom === factor) return;
    this.zoom = factor;
    this.place.window.link.call("setZoom", this.id, factor);
  }

  getZoom() {
    return this.zoom;
  }

  sendInputEvent({ x, y }: SyntheticMouseEvent) {
    this.target.tell("Input.dispatchMouseEvent", { type: "mouseMoved", x, y });
  }

  /** As the user has done it, on something that lay above the page. */
  pressRight({ x, y }: Point) {
    const press = { x, y, button: "right", clickCount: 1 } as const;
    this.target.tell("Input.dispatchMouseEvent", { type: "mousePressed", ...press });
    this.target.tell("Input.dispatchMouseEvent", { type: "mouseReleased", ...press });
  }

  /** Asks for the menu of whatever has the keyboard in the page. */
  pressMenuKey() {
    const key = { key: "ContextMenu", code: "ContextMenu", windowsVirtualKeyCode: 93 };
    this.target.tell("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key });
    this.target.tell("Input.dispatchKeyEvent", { type: "keyUp", ...key });
  }

  whilePainting<Result>(run: () => Promise<Result>) {
    return this.place.whilePainting(run);
  }

  async capturePage(rect?: Rect): Promise<Image> {
    const session = await this.target.session;
    const clip = rect && { ...rect, scale: 1 };
    const { data } = await this.whilePainting(() =>
      session.send("Page.captureScreenshot", { format: "png", clip }),
    );
    return new PngImage(Buffer.from(data, "base64"));
  }

  async printToPdf(options: PaperOptions): Promise<Uint8Array> {
    const session = await this.target.session;
    const { data } = await session.send("Page.captureSnapshot", { format: "mhtml" });
    return printSnapshot(data, options, this.host.browserProgram);
  }

  async ask(text: string, action: string): Promise<boolean> {
    return (await this.place.window.link.call("ask", this.id, text, action)) === true;
  }

  async question(): Promise<PageQuestion | null> {
    return ((await this.place.window.link.call("question", this.id)) ?? null) as never;
  }

  async answerQuestion(isAgreed: boolean, text?: string): Promise<PageQuestion | null> {
    const { link } = this.place.window;
    return ((await link.call("answerQuestion", this.id, isAgreed, text)) ?? null) as never;
  }

  undo() {
    this.#edit("Undo", undoKey);
  }

  redo() {
    this.#edit("Redo", { ...undoKey, modifiers: controlKey + shiftKey });
  }

  cut() {
    this.#edit("Cut");
  }

  copy() {
    this.#edit("Copy");
  }

  paste() {
    this.#edit("Paste");
  }

  pasteAndMatchStyle() {
    this.#edit("PasteAndMatchStyle");
  }

  selectAll() {
    this.#edit("SelectAll");
  }

  copyImageAt(x: number, y: number) {
    return this.pictures.copyAt(x, y);
  }

  downloadURL(url: string) {
    return this.pictures.save(url);
  }

  saveURL(url: string, referrer = this.getURL(), fileName?: string) {
    return this.saving.save(url, referrer, fileName);
  }

  takePress() {
    return this.presses.take();
  }

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.decideWindowOpen = handler;
  }

  setBackgroundThrottling(on: boolean) {
    this.place.setPainting(!on);
  }

  getOSProcessId() {
    return this.target.processId;
  }

  openDevTools() {
    if (!this.tools.isOpen) this.tools.open();
  }

  closeDevTools() {
    this.tools.close();
  }

  isDevToolsOpened() {
    return this.tools.isOpen;
  }

  inspectElement(x: number, y: number) {
    this.tools.inspect(x, y).catch(() => {});
  }

  async savePage(path: string) {
    const session = await this.target.session;
    const { data } = await session.send("Page.captureSnapshot", { format: "mhtml" });
    await writeFile(path, data);
  }

  isBeingCaptured() {
    return false;
  }

  invalidate() {}

  /** Its frame has just been made, and knows nothing of what holds for the page. */
  prepareFrame() {
    const { link } = this.place.window;
    if (this.isMuted) link.call("setMuted", this.id, true);
    if (this.zoom !== 1) link.call("setZoom", this.id, this.zoom);
    if (this.name) link.call("setName", this.id, this.name);
  }

  /** For the window or the view that shows it: the page goes along. */
  end() {
    if (this.isGone) return;
    this.fire("destroyed");
    this.isGone = true;
    this.loads.end();
    this.calls.end();
    this.documents.end();
    this.target.end();
    this.host.focus.leavePage(this.place.window, this);
    this.host.pages.delete(this);
    this.session.countPage(-1);
  }

  #edit(command: string, key?: object) {
    this.target.tell("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command], ...key });
  }
}

throwWhenDestroyed(ChromiumPage);
