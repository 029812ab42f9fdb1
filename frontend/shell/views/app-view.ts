import type { View } from "#platform/desktop/contract.ts";
import type { KeptPage } from "#shared/runtime/browser/page-scripts/page-forms.ts";
import {
  giveBackScript,
  keepPageScript,
  losesTypedScript,
} from "#shared/runtime/browser/page-scripts/signals-script.ts";
import type { AppViewFailure, AppViewReport, AppViewState } from "#shared/types/app-view.ts";
import type { Clock } from "../clock.ts";
import { toAarrggbb, toOpaqueHex } from "./app-frame-underlay.ts";
import { EMPTY_ROOT_CHECK_SCRIPT, pageColorScript } from "./page-scripts.ts";

/** A development server may answer before the app is built, and its page then stays empty. */
const emptyRootDelayMs = 500;

/** So long whoever moves the page waits for it. */
const readDeadlineMs = 1000;

const plainEvents = [
  "did-start-loading",
  "did-stop-loading",
  "dom-ready",
  "did-finish-load",
  "focus",
  "blur",
  "devtools-opened",
  "devtools-closed",
] as const;

/** Chromium's own code for a load that failed for no other reason. */
const failedCode = -2;
const abortedCode = -3;

/** The page of one app: what happens there is told to the client. */
export class AppView {
  /** Why it does not show what it was sent to. */
  private failure: AppViewFailure | null = null;
  /** Of its document; the next one should not flash another. */
  pageColor: string | null = null;
  private hasReloadedEmptyRoot = false;
  private givenName = "";
  /** Set while the process is ended on purpose. */
  private noteEnd: (() => void) | null = null;

  constructor(
    private readonly view: View,
    private readonly clock: Clock,
    private readonly report: (report: AppViewReport) => void,
  ) {
    this.keepPageWhole();
    this.reportEvents();
  }

  get state(): AppViewState {
    const { page } = this.view;
    return {
      url: page.getURL(),
      title: page.getTitle(),
      isLoading: page.isLoadingMainFrame(),
      failure: this.failure,
      isDevToolsOpen: page.isDevToolsOpened(),
    };
  }

  /** What the user knows the app by. */
  get name(): string {
    return this.givenName;
  }

  set name(name: string) {
    this.givenName = name;
    this.view.page.setName(name);
  }

  /** What the user would miss if the page were opened anew. Null for one that hangs. */
  async read(): Promise<KeptPage | null> {
    const [kept] = (await this.inTime(this.runBeside(keepPageScript, 1))) ?? [];
    return (kept as KeptPage | null) ?? null;
  }

  async reload() {
    await this.endHanging();
    this.view.page.reload();
  }

  async load(url: string) {
    await this.endHanging();
    // How it goes is told by events.
    await this.view.page.loadURL(url).catch(() => {});
  }

  /** Of a page that hangs nobody could save it, so that may close. But what it holds can't move along either. */
  async losesTyped(comesBack = false): Promise<boolean> {
    const answers = await this.inTime(this.runBeside(losesTypedScript(comesBack)));
    return answers?.includes(true) ?? comesBack;
  }

  /** The next document would wait until the script of this one ends. At a breakpoint that is meant. */
  private async endHanging() {
    const { page } = this.view;
    // A page that tells of an error may be slow, but has nothing to hang in.
    const isErrorPage = this.failure?.kind === "did-fail-load";
    if (isErrorPage || page.isCrashed() || page.isDevToolsOpened()) return;
    if ((await this.inTime(this.runBeside("0", 1))) || page.isDestroyed()) return;
    await new Promise<void>((resolve) => {
      this.noteEnd = resolve;
      page.endProcess();
    });
    this.noteEnd = null;
  }

  private inTime<Answer>(answer: Promise<Answer>): Promise<Answer | null> {
    const deadline = new Promise<null>((resolve) => {
      this.clock.after(readDeadlineMs, () => resolve(null));
    });
    return Promise.race([answer, deadline]);
  }

  /** Gives that back to the page once it is there. */
  enter(kept: KeptPage) {
    const stopListening = this.view.page.on("did-finish-load", () => {
      stopListening();
      void this.runBeside(giveBackScript(kept), 1);
    });
  }

  private keepPageWhole() {
    const { clock } = this;
    const { page } = this.view;
    page.on("theme-color", () => this.matchPage());
    page.on("did-finish-load", () => {
      void this.matchPage();
      clock.after(emptyRootDelayMs, () => this.reloadEmptyRoot());
    });
  }

  private reportEvents() {
    const { report } = this;
    const { page } = this.view;
    for (const kind of plainEvents) page.on(kind, () => report({ kind }));
    page.on("did-navigate", (url, statusCode, statusText) => {
      this.failure = null;
      report({ kind: "url-updated", payload: { url } });
      const payload = { statusCode, statusText, url };
      const fail = () => this.fail({ kind: "http-error", payload });
      if (statusCode === 401) void this.asksToSignIn().then((asks) => asks || fail());
      else if (statusCode >= 400) fail();
    });
    page.on("did-navigate-in-page", (url) => report({ kind: "url-updated", payload: { url } }));
    page.on("page-title-updated", (title) =>
      report({ kind: "page-title-updated", payload: { title } }),
    );
    page.on("theme-color", (color) => report({ kind: "theme-color-updated", payload: { color } }));
    page.on("did-fail-load", (errorCode, errorDescription, validatedURL, isMainFrame) => {
      const payload = { errorCode, errorDescription, validatedURL, isMainFrame };
      this.fail({ kind: "did-fail-load", payload });
    });
    page.on("unresponsive", () =>
      report({ kind: "hanging-changed", payload: { isHanging: true } }),
    );
    page.on("responsive", () => report({ kind: "hanging-changed", payload: { isHanging: false } }));
    page.on("render-process-gone", () => {
      if (this.noteEnd) return this.noteEnd();
      const payload = { errorCode: failedCode, errorDescription: "", isMainFrame: true };
      this.fail({ kind: "did-fail-load", payload: { ...payload, validatedURL: page.getURL() } });
    });
  }

  private async asksToSignIn(): Promise<boolean> {
    const question = await this.view.page.question().catch(() => null);
    return question?.type === "sign-in";
  }

  private fail(failure: AppViewFailure) {
    const isForPage =
      failure.kind === "http-error" ||
      (failure.payload.isMainFrame && failure.payload.errorCode !== abortedCode);
    if (isForPage) this.failure = failure;
    this.report(failure);
  }

  /** What the page leaves unpainted has its colour. */
  private async matchPage() {
    const colors = await this.ask(pageColorScript);
    if (!Array.isArray(colors)) return;
    const shown = colors.map(toOpaqueHex).find((color) => color !== null);
    if (!shown || this.view.page.isDestroyed()) return;
    this.pageColor = toAarrggbb(shown);
    this.view.setBackgroundColor(this.pageColor);
  }

  private async reloadEmptyRoot() {
    if (this.hasReloadedEmptyRoot || (await this.ask(EMPTY_ROOT_CHECK_SCRIPT)) !== true) return;
    if (this.hasReloadedEmptyRoot || this.view.page.isDestroyed()) return;
    this.hasReloadedEmptyRoot = true;
    this.view.page.reload();
  }

  /** Where the page's own scripts see nothing of it: in so many of its documents. Null stands for one that fails. */
  private async runBeside(script: string, longest?: number): Promise<unknown[]> {
    const { page } = this.view;
    if (page.isDestroyed()) return [];
    const frames = await page.frames().catch(() => []);
    const answers = frames
      .slice(0, longest)
      .map((frame) => frame.executeJavaScript(script).catch(() => null));
    return Promise.all(answers);
  }

  /** Undefined when the page is gone, or fails. */
  private async ask(script: string): Promise<unknown> {
    const { page } = this.view;
    return page.isDestroyed() ? undefined : page.executeJavaScript(script).catch(() => undefined);
  }
}
