import { t } from "@lingui/core/macro";
import { action, observable } from "mobx";
import type { AppViewReport } from "../../../types/app-view.ts";
import { PREVIEW_TOKEN_PARAM } from "../../../url/preview-host.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { Timer } from "../../ground/stores/timer.ts";

/** What shows the page of an app: a frame in this page, or a view of the desktop program. */
export interface AppPageHost {
  reload(): void;
  /** A frame can't be told to. */
  stop?(): void;
  /** Closes them when they are open. */
  openDevTools?(): void;
}

const loadTimeoutMs = 60_000;
const abortedCode = -3;

const gatewayStatuses = [502, 503, 504, 521, 522, 523, 524, 530];
const maxGatewayRetries = 4;
/** Doubled with each retry. */
const firstGatewayRetryMs = 1000;

/** Something between here and the app has failed, which often passes. */
export function isGatewayStatus(status: number | null): boolean {
  return status !== null && gatewayStatuses.includes(status);
}

/** By Chromium's codes for a request that has timed out, an empty answer, and a connection that fails. */
function isServerSilent(errorCode: number): boolean {
  return errorCode === -7 || errorCode === -324 || (errorCode <= -100 && errorCode > -200);
}

/** The page in which an app is tried, as its host tells of it. */
export class AppWebView {
  @observable accessor loadStatus: "idle" | "loading" | "ready" | "error" = "idle";
  @observable accessor isNavigating = false;
  @observable accessor lastError: string | null = null;
  /** With which the current load was refused. */
  @observable accessor httpStatus: number | null = null;
  /** As others may see it: it lets nobody in. */
  @observable accessor currentUrl: string | null = null;
  @observable accessor pageTitle: string | null = null;
  /** The keyboard was in the page, which may hold what somebody typed. */
  @observable accessor isUsed = false;
  @observable accessor isDevToolsOpen = false;
  @observable accessor isHanging = false;

  private host: AppPageHost | null = null;
  private gatewayRetries = 0;
  private readonly timeout = new Timer();
  private readonly retry = new Timer();

  /** The host loads the page, and does so until it is let go of. */
  @action open(url: string, host: AppPageHost): Disposer {
    this.reset();
    this.host = host;
    this.currentUrl = withoutToken(url);
    this.beginLoad();
    return () => {
      if (this.host === host) this.reset();
    };
  }

  @action reload() {
    this.gatewayRetries = 0;
    this.retry.stop();
    this.loadAgain();
  }

  @action noteUse() {
    this.isUsed = true;
  }

  stop() {
    this.host?.stop?.();
  }

  openDevTools() {
    this.host?.openDevTools?.();
  }

  @action reset() {
    this.host = null;
    this.timeout.stop();
    this.retry.stop();
    this.gatewayRetries = 0;
    this.loadStatus = "idle";
    this.isNavigating = false;
    this.lastError = null;
    this.httpStatus = null;
    this.currentUrl = null;
    this.pageTitle = null;
    this.isUsed = false;
    this.isDevToolsOpen = false;
    this.isHanging = false;
  }

  /** Should it go on hanging, the user is asked again. */
  @action waitForPage() {
    this.isHanging = false;
  }

  /** What its host tells of the page. */
  @action handleEvent(event: AppViewReport) {
    switch (event.kind) {
      case "did-start-loading":
        this.isNavigating = true;
        this.httpStatus = null;
        if (this.loadStatus === "idle") this.beginLoad();
        return;
      case "did-stop-loading":
        this.isNavigating = false;
        return;
      case "did-finish-load":
        this.isNavigating = false;
        // That was the page which tells of the error.
        if (this.loadStatus === "error" || this.httpStatus !== null) return;
        this.timeout.stop();
        this.gatewayRetries = 0;
        this.loadStatus = "ready";
        return;
      case "did-fail-load":
        if (!event.payload.isMainFrame) return;
        this.isNavigating = false;
        if (event.payload.errorCode === abortedCode) return;
        this.fail(
          isServerSilent(event.payload.errorCode)
            ? t`The app does not answer.`
            : event.payload.errorDescription || t`Load failed`,
        );
        return;
      case "http-error":
        return this.handleHttpError(event.payload.statusCode);
      case "page-title-updated":
        if (this.httpStatus === null) this.pageTitle = event.payload.title.trim() || null;
        return;
      case "url-updated":
        if (event.payload.url) this.currentUrl = withoutToken(event.payload.url);
        return;
      case "hanging-changed":
        this.isHanging = event.payload.isHanging;
        return;
      case "focus":
        return this.noteUse();
      case "devtools-opened":
      case "devtools-closed":
        this.isDevToolsOpen = event.kind === "devtools-opened";
    }
  }

  private handleHttpError(status: number) {
    this.httpStatus = status;
    this.pageTitle = null;
    if (!isGatewayStatus(status) || this.gatewayRetries >= maxGatewayRetries) {
      this.fail(t`Server returned ${status}.`);
      return;
    }
    this.timeout.stop();
    this.loadStatus = "loading";
    this.retry.restart(firstGatewayRetryMs * 2 ** this.gatewayRetries++, () => this.loadAgain());
  }

  private loadAgain() {
    this.pageTitle = null;
    this.beginLoad();
    this.host?.reload();
  }

  private beginLoad() {
    this.loadStatus = "loading";
    this.lastError = null;
    this.httpStatus = null;
    this.isHanging = false;
    this.timeout.restart(loadTimeoutMs, () => this.fail(t`Draft preview load timed out`));
  }

  private fail(reason: string) {
    this.timeout.stop();
    this.retry.stop();
    this.gatewayRetries = 0;
    this.loadStatus = "error";
    this.lastError = reason;
  }
}

function withoutToken(address: string): string {
  const url = new URL(address);
  url.searchParams.delete(PREVIEW_TOKEN_PARAM);
  return url.href;
}
