import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { fromPageUrl, toPageUrl } from "#shared/url/scheme-url.ts";
import { withoutLogin } from "#shared/url/without-login.ts";
import type { ConsoleLevel, Point, WindowDisposition } from "../../contract.ts";
import type { ChromiumHost } from "../host.ts";
import type { KeyReport } from "../keys/key-agent.ts";
import type { HostPageReport } from "../windows/host-page.ts";
import type { ChromiumPage } from "./page.ts";
import type { PageReport } from "./page-agent.ts";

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

const keyboardReturnsMs = 500;

/** A press in the page tells of itself meanwhile. */
const longestEchoMs = 3000;

/** A press tells of itself, besides the focus that it brings. */
const lateFocusMs = 500;

/** Only a page that the user has silenced, and that does nothing else, asks as often within a second. */
const endlessQuestions = 50;

function originOf(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : url;
}

/** Makes events and answers of what a page's documents and its window tell about it. */
export class PageReports {
  title = "";
  isAudible = false;
  private fillsWindow = false;
  /** Its document has asked something, and stands still until the answer. */
  private mayStandStill = false;
  /** Something in it has asked for a password, and the user may have declined. */
  private hasAskedToSignIn = false;
  /** When it has asked its last questions. */
  private askedAt: number[] = [];
  /** Of the embedded frame that has got the keyboard last; null stands for the page's own document. */
  focus: { frame: string | null } = { frame: null };

  private givenUntil = 0;
  /** When any of its documents has last told something. */
  heardAt = 0;

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {}

  /** The program gives the page the keyboard. What that says of it is no news, and may come when another has it. */
  noteGiven(isElsewhere: boolean) {
    this.givenUntil = performance.now() + longestEchoMs;
    if (!isElsewhere || this.focus.frame === null) return;
    // Chromium would leave it to the page's own document.
    const expression = `void dispatchEvent(new Event("desktop-keyboard-back"))`;
    this.page.target.tell("Runtime.evaluate", { expression });
  }

  /**
   * Waits until the page has the keyboard back that a menu has taken: the news would undo what the menu's item does with
   * the keyboard. An embedded frame gets it only by this.
   */
  async returnKeyboard(before: PageReports["focus"]) {
    if (before.frame !== null) {
      await this.page.target.run(() => void dispatchEvent(new Event("desktop-keyboard-back")));
    }
    for (
      const end = performance.now() + keyboardReturnsMs;
      performance.now() < end;
      await wait(5)
    ) {
      if (this.focus !== before && this.focus.frame === before.frame) return;
    }
  }

  /** From the agent in the page's own document, or in that of an embedded frame. */
  receive(report: PageReport | KeyReport, frame: string | null) {
    const { page, host } = this;
    const isMainFrame = frame === null;
    this.heardAt = performance.now();
    switch (report.type) {
      case "document":
        this.title = "";
        this.fill(false);
        this.mayStandStill = false;
        // Otherwise media would wait for the user's first click in this document.
        if (page.options.autoplay) page.target.run(() => {}).catch(() => {});
        page.loads.tellArrival(report.status);
        break;
      case "title":
        this.title = report.title;
        page.fire("page-title-updated", report.title);
        break;
      case "theme-color":
        page.fire("theme-color", report.color);
        break;
      case "background":
        page.place.window.matchPage(page, report);
        break;
      case "filling":
        this.fill(report.fillsWindow);
        break;
      case "focus":
        this.focus = { frame };
        // The page's own document may begin with the keyboard.
        if (frame !== null) page.presses.noteUse(frame);
        if (performance.now() > this.givenUntil && !this.hasJustLostKeyboard) this.takeKeyboard();
        break;
      case "key":
        host.keys.receive(page, report);
        break;
      case "press":
        page.notePress(frame);
        break;
      case "mouse-down":
        page.notePress(frame);
        // The user has pressed something in another page since.
        if (!page.place.window.notePointer(report.at)) break;
        host.screen.notePointer({ x: report.x, y: report.y });
        this.takeKeyboard();
        page.fire("mouse-down");
        break;
      case "link":
        page.leaving.asksToLeave(report.url, frame, this.urlOf(frame));
        break;
      case "pointer":
        page.fire("input-event", report.event, report.x, report.y);
        break;
      case "context-menu": {
        const details = { ...report.details, ...(!isMainFrame && this.pointerInPage()) };
        page.pictures.lastMenu = details;
        page.fire("context-menu", details);
        break;
      }
      case "menu-chord":
        page.pressMenuKey();
        break;
      case "drag":
        page.place.window.drag(report);
    }
  }

  /** A window that comes to the front wakes the page that had the keyboard in it, which may tell of that too late. */
  private get hasJustLostKeyboard(): boolean {
    const { keyboardPage, keyboardGivenAt, pointer } = this.page.place.window;
    const isSoonAfter = performance.now() - keyboardGivenAt < lateFocusMs;
    return keyboardPage !== this.page && (isSoonAfter || Date.now() - pointer.toldAt < lateFocusMs);
  }

  /** By a press of the user. */
  private takeKeyboard() {
    // It may tell of that once the program has closed it.
    if (this.page.isDestroyed()) return;
    const { window } = this.page.place;
    window.keyboardPage = this.page;
    this.host.focus.givePage(window, this.page);
  }

  /** When an embedded frame goes that has the keyboard, Chromium gives that to nobody, and later presses don't either. */
  noteFrameEnd() {
    const { frame } = this.focus;
    if (!frame || this.host.frames.isOpen(frame)) return;
    this.focus = { frame: null };
    const { window } = this.page.place;
    const hasJustMovedOn = performance.now() - window.keyboardGivenAt < lateFocusMs;
    if (window.keyboardPage !== this.page && !hasJustMovedOn) return;
    const page = this.host.focus.pageOf(window) ?? window.page;
    if (!page.isDestroyed()) page.takeKeyboard(true);
  }

  receiveFromWindow(report: Extract<HostPageReport, { id: number }>) {
    const { page } = this;
    switch (report.type) {
      case "load-failed":
        page.loads.fail(report, report.isMainFrame);
        break;
      case "asks":
        this.mayStandStill = true;
        if (this.asksEndlessly()) return page.target.tell("Page.crash");
        // Only the program knows which page has the keyboard.
        if (page.options.asksInPlace && page.isFocused()) {
          page.place.window.link.call("focus", page.id, false);
        }
        break;
      case "signs-in":
        this.hasAskedToSignIn = true;
        // For a picture, say, the user may go on writing in the page.
        if (report.isPage && page.isFocused()) page.focus();
        break;
      case "answering":
        // After a press there, which no page hears of.
        this.takeKeyboard();
        if (report.isPressed) page.place.window.pointer.toldAt = Date.now();
        break;
      case "turn": {
        const { action, key } = report;
        this.host.keys.decide(page, key, { prevent: true, action, keepsNext: false });
        break;
      }
      case "refused":
        page.session.fetchRule?.onRefused({ ...report.request, page });
        break;
      case "signed-in":
        page.reload();
        break;
      case "audible":
        this.hear(report.isAudible);
        break;
      case "window-open": {
        const disposition = dispositions[report.disposition] ?? "other";
        const opener = page.presses.takeOpener(report.url);
        const isPressed = page.presses.isPressed(opener);
        const isLate = page.presses.isLate(opener);
        page.presses.spend(opener);
        const url = fromPageUrl(report.url);
        const { openedWindows, windows } = this.host;
        const made = openedWindows.takeMade(page);
        const window = { targetId: made?.targetId ?? "", url: report.url, number: report.window };
        const opened = made?.leadsBack && isPressed ? openedWindows.keep(page, window) : undefined;
        const openerUrl = this.urlOf(opener);
        const isAutomated = page.isAutomated();
        const request = { url, isPressed, isLate, isAutomated, disposition, openerUrl, opened };
        const decision = page.decideWindowOpen(request);
        if (decision === "allow") windows.openFor(page, report.url);
        if (decision === "keep" && opened) break;
        if (opened) openedWindows.discard(opened);
        else page.place.window.link.call("discard", report.window);
        break;
      }
      case "permission": {
        const { permission, request } = report;
        const origin = originOf(this.askingUrl(report));
        // A download is told by its own address, whoever asks for it. Frames in a sandbox can ask for none.
        const isAskedHere =
          permission === "download" || origin === originOf(toPageUrl(page.loads.url));
        const isOwnPage = page.options.bridge !== undefined && isAskedHere;
        const allows = (permission: string, isShared = false) =>
          page.session.allows({ page, origin, permission, isShared }, isOwnPage);
        const answer = (isAllowed: boolean) =>
          page.place.window.link.call("answerPermission", request, isAllowed);
        // Without them the page could pass for the program.
        if (permission === "fullscreen") this.page.place.window.showHints();
        if (permission === "media") this.lendDevices(allows).then(answer, () => answer(false));
        else if (permission === "geolocation") {
          this.sharesPlace()
            .then((isShared) => allows(permission, isShared))
            .then(answer, () => answer(false));
        } else allows(permission).then(answer, () => answer(false));
        break;
      }
      default:
        page.fire(report.type);
    }
  }

  /** A page that loads itself again and again can't have the keyboard, but what it asks can. */
  offerToSignIn() {
    if (!this.hasAskedToSignIn) return;
    const { layout, link } = this.page.place.window;
    layout.flush();
    link.call("offerKeys", this.page.id);
  }

  /** Such a page never comes to anything else, nor do others of its site, and its window would go under with it. */
  private asksEndlessly(): boolean {
    this.askedAt = [...this.askedAt, performance.now()].slice(-endlessQuestions);
    const [first = 0, last = 0] = [this.askedAt[0], this.askedAt.at(-1)];
    return this.askedAt.length === endlessQuestions && last - first < 1000;
  }

  /** A page that stands still could go nowhere on its own site. */
  endQuestions() {
    if (this.mayStandStill) this.page.place.window.link.call("endQuestions", this.page.id);
    this.letSignIn();
  }

  /** The user leads the page elsewhere. */
  letSignIn() {
    if (this.hasAskedToSignIn) this.page.place.window.link.call("letSignIn", this.page.id);
  }

  hear(isAudible: boolean) {
    if (isAudible === this.isAudible) return;
    this.isAudible = isAudible;
    this.page.fire("audible-changed", isAudible);
  }

  /** An element of the page fills the window; the host page makes room, and takes it back. */
  fill(fillsWindow: boolean) {
    if (fillsWindow === this.fillsWindow) return;
    this.fillsWindow = fillsWindow;
    const { link } = this.page.place.window;
    const change = async () => {
      if (fillsWindow) await link.call("whenFilled");
      if (this.fillsWindow !== fillsWindow) return;
      const call = fillsWindow ? `enterFullScreen(${this.page.id})` : "leaveFullScreen()";
      await link.evaluate(`hostPage.${call}`, true);
    };
    change().catch(() => {});
    this.page.fire("filling-changed", fillsWindow);
  }

  receiveConsole({ type, args, stackTrace }: Protocol.Runtime.ConsoleAPICalledEvent) {
    const text = args.map(({ value, description }) => String(value ?? description)).join(" ");
    const [frame] = stackTrace?.callFrames ?? [];
    const line = (frame?.lineNumber ?? -1) + 1;
    const level = consoleLevels[type] ?? "info";
    const source = withoutLogin(fromPageUrl(frame?.url ?? ""));
    this.page.fire("console-message", level, text, source, line);
  }

  receiveException({ exceptionDetails }: Protocol.Runtime.ExceptionThrownEvent) {
    const { exception, text, url, lineNumber } = exceptionDetails;
    const [reason = ""] = (exception?.description ?? String(exception?.value ?? "")).split("\n");
    const source = withoutLogin(fromPageUrl(url ?? ""));
    this.page.fire("console-message", "error", `${text} ${reason}`.trim(), source, lineNumber + 1);
  }

  private urlOf(frame: string | null): string {
    const shown = frame && this.host.frames.find(frame)?.url;
    return shown ? fromPageUrl(shown) : this.page.loads.url;
  }

  /** Answers whether the page may use any. */
  private async lendDevices(allows: (permission: string) => Promise<boolean>): Promise<boolean> {
    const hasAll = await allows("media");
    const devices = {
      camera: hasAll || (await allows("camera")),
      microphone: hasAll || (await allows("microphone")),
    };
    if (!devices.camera && !devices.microphone) return false;
    await (await this.host.browser).lendDevices(devices);
    return true;
  }

  /** Whether a frame of another site may ask for the place, too: Chromium names the page then. */
  private async sharesPlace(): Promise<boolean> {
    const { host, page } = this;
    const own = originOf(toPageUrl(page.loads.url));
    const frames = await page.frames().catch(() => []);
    const strangers = frames.filter(({ id }) => originOf(host.frames.find(id)?.url ?? "") !== own);
    const mayAsk = `document.featurePolicy.allowsFeature("geolocation")`;
    const answers = strangers.map((frame) => frame.executeJavaScript(mayAsk).catch(() => true));
    return (await Promise.all(answers)).includes(true);
  }

  /** Chromium names the page, whichever of its frames has asked. The clipboard is open to the focused one alone. */
  private askingUrl({ permission, url }: { permission: string; url: string }): string {
    if (this.focus.frame === null || !permission.startsWith("clipboard")) return url;
    return this.host.frames.find(this.focus.frame)?.url ?? "";
  }

  /** An embedded page knows its own place in it only. */
  private pointerInPage(): Point {
    const pointer = this.host.screen.cursorPoint();
    const corner = this.page.place.getPosition();
    const zoom = this.page.getZoom();
    return { x: (pointer.x - corner.x) / zoom, y: (pointer.y - corner.y) / zoom };
  }
}
