import type { ConsoleLevel, LoadError, PageGone, WebContents } from "#platform/desktop/contract.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { Shell } from "../../shell.ts";
import type { ShellWindow } from "../shell-window.ts";
import { loadErrorDocumentUrl, localBootErrorScript } from "./boot-error.ts";
import { LocalShellBootSupervisor } from "./local-boot-supervisor.ts";
import {
  abortedCode,
  type Build,
  isBlankUrl,
  isChromeErrorUrl,
  isFailedShellDocumentUrl,
  localRecoveryEnabled,
  type ShellLoadFailure,
  shouldReloadShell,
  shouldStartShellLoad,
} from "./recovery-rules.ts";
import { addressForLog, documentUrl, isShellPageUrl, shellPageUrl } from "./shell-page-url.ts";

const SHELL_LOAD_RETRY_DELAY_MS = 250;
const SHELL_LOAD_STUCK_TIMEOUT_MS = 1500;

/** Most hangs end by themselves, and a reload throws the whole page away. */
const SHELL_UNRESPONSIVE_RELOAD_DELAY_MS = 5000;

/** For a load that neither fails nor paints; longer than the supervisor takes to its own error. */
const hiddenDeadlineMs = 35_000;

/** A download leads to no new document, but the load of the one before may also end after the next has begun. */
const noDocumentMs = 2_000;

/** Loads a window's page, and sees to it that the window is never left blank, dead or unseen. */
export class PageLoader {
  private readonly page: WebContents;
  private readonly url: string;
  private readonly build: Build;
  private readonly supervisor: LocalShellBootSupervisor;
  /** Since the last good document. */
  private consecutiveFailures = 0;
  private loadInFlight: Promise<void> | null = null;
  private hasBegunLoading = false;
  private readonly pendingRetries = new Set<Disposer>();
  private cancelWatchdog: Disposer | null = null;
  private cancelUnresponsiveReload: Disposer | null = null;
  private cancelHiddenDeadline: Disposer = () => {};
  /** Our own document of an error is on its way, or shows. */
  hasGivenUp = false;
  /** The document has gone while it had the keyboard, or is about to. */
  private keepsKeys = false;
  private isClosed = false;

  constructor(
    private readonly shell: Shell,
    private readonly owner: ShellWindow,
  ) {
    const { environment } = shell;
    this.page = owner.window.page;
    this.url = shellPageUrl(environment);
    this.build = { isPackaged: environment.isPackaged, tovaneEnv: owner.tovaneEnv };
    this.supervisor = this.createSupervisor();
    this.followPage();
  }

  close() {
    this.isClosed = true;
    this.supervisor.close();
    this.cancelTimers();
    this.cancelHiddenDeadline();
  }

  load() {
    if (this.isClosed) return;
    if (!shouldStartShellLoad({ ...this.build, inFlight: this.loadInFlight !== null })) return;
    // Chromium itself may take seconds to start, and another load would only wait for the same.
    if (this.hasBegunLoading) this.startWatchdog();
    const load: Promise<void> = this.page.loadURL(this.url).then(
      () => this.endLoad(load),
      ({ message, errno }: LoadError) => {
        this.endLoad(load);
        if (this.isClosed) return;
        console.error(`[ShellWindow] loadURL failed: ${message}`);
        this.retry({ event: "loadURL-rejected", errorCode: errno });
      },
    );
    this.loadInFlight = load;
  }

  noteShown() {
    this.cancelHiddenDeadline();
  }

  private endLoad(load: Promise<void>) {
    if (this.loadInFlight === load) this.loadInFlight = null;
  }

  private startWatchdog() {
    this.cancelWatchdog?.();
    this.cancelWatchdog = this.shell.clock.after(SHELL_LOAD_STUCK_TIMEOUT_MS, () => {
      if (isBlankUrl(documentUrl(this.page))) this.retry({ event: "about:blank-stuck" });
    });
  }

  private retry(failure: ShellLoadFailure) {
    if (this.isClosed || this.hasGivenUp) return;
    if (this.shell.pageServer.owner === "stranger") return this.giveUp();
    const { page, build, consecutiveFailures, pendingRetries } = this;
    const currentUrl = documentUrl(page);
    if (!shouldReloadShell({ ...failure, ...build, currentUrl, consecutiveFailures })) {
      const isLastAttempt =
        failure.errorCode !== abortedCode && !this.loadInFlight && pendingRetries.size === 0;
      if (isLastAttempt && (page.isCrashed() || isFailedShellDocumentUrl(currentUrl)))
        this.giveUp();
      return;
    }
    this.consecutiveFailures++;
    const cause = failure.reason ? `${failure.event}:${failure.reason}` : failure.event;
    console.warn(`[ShellWindow] retrying shell load after ${cause}`);
    if (localRecoveryEnabled(build) && pendingRetries.size > 0) return;
    const cancel = this.shell.clock.after(SHELL_LOAD_RETRY_DELAY_MS, () => {
      pendingRetries.delete(cancel);
      this.load();
    });
    pendingRetries.add(cancel);
  }

  /** Without this the program would run on with no window in sight, or with one that has no button. */
  private giveUp() {
    this.hasGivenUp = true;
    this.cancelTimers();
    const reveal = () => this.owner.reveal();
    const isStranger = this.shell.pageServer.owner === "stranger";
    this.page.loadURL(loadErrorDocumentUrl(this.url, isStranger)).then(reveal, reveal);
  }

  private cancelTimers() {
    this.cancelWatchdog?.();
    this.cancelUnresponsiveReload?.();
    this.cancelUnresponsiveReload = null;
    for (const cancel of this.pendingRetries) cancel();
    this.pendingRetries.clear();
  }

  private followPage() {
    const { page } = this;
    page.on("did-start-loading", () => this.onStartLoading());
    // A frame in the page may load as well, and so may a download: then the page stays as it is.
    page.on("did-navigate", () => this.owner._suspendChildViews("did-navigate"));
    page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument && page.getURL()) this.keepKeys();
    });
    page.on("dom-ready", () => this.returnKeys());
    page.on("did-stop-loading", () => {
      if (this.keepsKeys) this.shell.clock.after(noDocumentMs, () => this.returnKeys());
    });
    page.on("did-finish-load", () => this.onFinishLoad());
    page.on("did-fail-load", (code, text, url, isMainFrame) => {
      if (isMainFrame) this.onFailLoad(code, text, addressForLog(url));
    });
    page.on("will-navigate", (url) => {
      // "Retry" of our own document begins anew, with all attempts.
      if (!this.hasGivenUp || !isShellPageUrl(url, this.shell.environment)) return;
      this.hasGivenUp = false;
      this.consecutiveFailures = 0;
    });
    page.on("render-process-gone", (details) => this.onProcessGone(details));
    page.on("unresponsive", () => this.onUnresponsive());
    page.on("responsive", () => this.onResponsive());
    if (!this.build.isPackaged) page.on("console-message", printProblem);
  }

  private onStartLoading() {
    if (!this.hasBegunLoading) {
      this.startWatchdog();
      this.cancelHiddenDeadline = this.shell.clock.after(hiddenDeadlineMs, () => this.giveUp());
    }
    this.hasBegunLoading = true;
    this.supervisor.onNavigationStarted();
    this.log("did-start-loading", { url: addressForLog(this.page.getURL()) });
  }

  private onFinishLoad() {
    const url = documentUrl(this.page);
    if (isChromeErrorUrl(url)) {
      this.owner._suspendChildViews("chrome-error");
      return this.retry({ event: "chrome-error" });
    }
    if (isShellPageUrl(url, this.shell.environment)) {
      // A retry that a slow start has asked for would throw the page away.
      this.cancelTimers();
      this.consecutiveFailures = 0;
      this.hasGivenUp = false;
      this.supervisor.onDocumentLoaded();
    }
  }

  private onFailLoad(code: number, desc: string, url: string) {
    console.error(`[ShellWindow] did-fail-load code=${code} desc=${desc} url=${url || "(empty)"}`);
    this.log("did-fail-load", { code, desc, url });
    if (localRecoveryEnabled(this.build) && code === abortedCode) return;
    if (code !== abortedCode) this.owner._suspendChildViews("did-fail-load");
    this.retry({ event: "did-fail-load", errorCode: code });
  }

  private onProcessGone({ reason, exitCode }: PageGone) {
    console.error(`[ShellWindow] render-process-gone reason=${reason} exitCode=${exitCode}`);
    this.log("render-process-gone", { reason, exitCode });
    if (reason === "clean-exit") return;
    this.keepKeys();
    // Whatever was loading or showing has gone with the process.
    this.loadInFlight = null;
    this.hasGivenUp = false;
    this.owner._suspendChildViews(`render-process-gone:${reason}`);
    this.retry({ event: "render-process-gone", reason });
  }

  private keepKeys() {
    // Whether the window itself has it, the system may tell later.
    const hasKeyboard = this.owner.focusReconciler.ownerPage === this.page;
    if (this.keepsKeys || !hasKeyboard) return;
    this.keepsKeys = true;
    this.owner.window.keepKeysInHostPage();
  }

  /** What was typed between two documents. The new one takes it from its first moment on. */
  private returnKeys() {
    if (this.keepsKeys && !this.isClosed) this.page.focus();
    this.keepsKeys = false;
  }

  private onUnresponsive() {
    this.log("unresponsive");
    console.warn("[ShellWindow] renderer unresponsive — waiting for recovery");
    const { clock } = this.shell;
    this.cancelUnresponsiveReload ??= clock.after(SHELL_UNRESPONSIVE_RELOAD_DELAY_MS, () => {
      this.cancelUnresponsiveReload = null;
      this.log("unresponsive-reload");
      console.warn("[ShellWindow] renderer still unresponsive — reloading");
      this.page.endProcess();
    });
  }

  private onResponsive() {
    if (!this.cancelUnresponsiveReload) return;
    this.cancelUnresponsiveReload();
    this.cancelUnresponsiveReload = null;
    this.log("responsive-recovered");
  }

  private log(event: string, details?: object) {
    this.shell.eventLog.logShellEvent(event, details);
  }

  private createSupervisor() {
    const { page } = this;
    const rootHasContent = `document.getElementById("root")?.childElementCount > 0`;
    return new LocalShellBootSupervisor(
      this.build,
      {
        getRootHasContent: async () => (await page.executeJavaScript(rootHasContent)) === true,
        probeNetwork: () => this.shell.pageServer.isOwn(),
        // A stale file of the development server fails again in a plain reload.
        reload: () => (page.getURL() ? page.reloadIgnoringCache() : this.load()),
        showError: () => {
          page.executeJavaScript(localBootErrorScript()).then(
            () => this.owner.reveal(),
            ({ message }: Error) =>
              console.error("[ShellWindow] failed to show local boot error:", message),
          );
        },
      },
      this.shell.clock,
    );
  }
}

function printProblem(level: ConsoleLevel, text: string, source: string, line: number) {
  const place = source ? ` (${addressForLog(source)}:${line})` : "";
  if (level === "error") console.error(`[renderer:error] ${text}${place}`);
  if (level === "warning") console.warn(`[renderer:warn] ${text}${place}`);
}
