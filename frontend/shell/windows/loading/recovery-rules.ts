export type ShellLoadFailureKind =
  | "loadURL-rejected"
  | "about:blank-stuck"
  | "did-fail-load"
  | "chrome-error"
  | "render-process-gone";

export type LocalBootAction = "done" | "wait" | "reload" | "show-error";

export interface Build {
  isPackaged: boolean;
  tovaneEnv: string;
}

export interface ShellLoadFailure {
  event: ShellLoadFailureKind;
  reason?: string;
  errorCode?: number;
}

/** The error code of a load that a newer one has ended. */
export const abortedCode = -3;

const SHELL_CRASH_RELOAD_MAX = 3;
const SHELL_LOAD_RETRY_MAX_PACKAGED = 2;
const SHELL_LOAD_RETRY_MAX_UNPACKAGED = 8;

/** A developer's own build, whose page comes from a server that may be starting or busy. */
export function localRecoveryEnabled({ isPackaged, tovaneEnv }: Build): boolean {
  return !isPackaged && tovaneEnv === "local";
}

export function shouldStartShellLoad(state: Build & { inFlight: boolean }): boolean {
  return !localRecoveryEnabled(state) || !state.inFlight;
}

export function isChromeErrorUrl(url: string): boolean {
  return url.startsWith("chrome-error:");
}

export function isBlankUrl(url: string): boolean {
  return !url || url === "about:blank";
}

export function isFailedShellDocumentUrl(url: string): boolean {
  return isBlankUrl(url) || isChromeErrorUrl(url);
}

export function shouldReloadShell(
  state: Build & ShellLoadFailure & { currentUrl: string; consecutiveFailures: number },
): boolean {
  const { event, reason, errorCode, currentUrl, consecutiveFailures, isPackaged } = state;
  if (localRecoveryEnabled(state) && errorCode === abortedCode) return false;
  if (event === "render-process-gone") {
    return reason !== "clean-exit" && consecutiveFailures < SHELL_CRASH_RELOAD_MAX;
  }
  const max = isPackaged ? SHELL_LOAD_RETRY_MAX_PACKAGED : SHELL_LOAD_RETRY_MAX_UNPACKAGED;
  if (consecutiveFailures >= max) return false;
  // A packaged build keeps the document that works.
  return !isPackaged || isFailedShellDocumentUrl(currentUrl);
}

/** What to do about a page whose scripts have drawn nothing. */
export function localBootRecoveryAction(
  state: Build & {
    rootHasContent: boolean;
    networkReady: boolean;
    retryCount: number;
    deadlineReached: boolean;
  },
): LocalBootAction {
  if (!localRecoveryEnabled(state) || state.rootHasContent) return "done";
  if (state.deadlineReached) return "show-error";
  if (!state.networkReady) return "wait";
  return state.retryCount === 0 ? "reload" : "show-error";
}
