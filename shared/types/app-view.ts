import type { KeptPage } from "../runtime/browser/page-scripts/page-forms.ts";

/** What the page in a native view does, as the shell tells the client. */
export type AppViewReport =
  | { kind: PlainReport; payload?: undefined }
  | { kind: "url-updated"; payload: { url: string } }
  | { kind: "page-title-updated"; payload: { title: string } }
  | { kind: "hanging-changed"; payload: { isHanging: boolean } }
  | { kind: "theme-color-updated"; payload: { color: string | null } }
  | AppViewFailure;

type PlainReport =
  | "did-start-loading"
  | "did-stop-loading"
  | "dom-ready"
  | "did-finish-load"
  | "focus"
  | "blur"
  | "devtools-opened"
  | "devtools-closed"
  | "destroyed";

/** Why the page does not show what it was sent to. */
export type AppViewFailure =
  | { kind: "http-error"; payload: { statusCode: number; statusText: string; url: string } }
  | {
      kind: "did-fail-load";
      payload: {
        errorCode: number;
        errorDescription: string;
        validatedURL: string;
        isMainFrame: boolean;
      };
    };

export type AppViewEvent = { tabId: string } & AppViewReport;

/** For a client that has not been there from the start. */
export interface AppViewState {
  url: string;
  title: string;
  isLoading: boolean;
  failure: AppViewFailure | null;
  isDevToolsOpen: boolean;
}

export type AppViewAnswer = { ok: true; state?: AppViewState } | { ok: false; error: string };

export interface AppViewPlace {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The views that show apps, each by the id of its tab. */
export interface AppViewsBridge {
  /** The view that the tab has already keeps its page, and the answer tells how that is. */
  createView(request: { tabId: string; url?: string; partition?: string }): Promise<AppViewAnswer>;
  destroyView(request: { tabId: string }): Promise<AppViewAnswer>;
  showView(request: { tabId: string }): Promise<AppViewAnswer>;
  hideView(request: { tabId: string }): Promise<AppViewAnswer>;
  /** In pixels of the client's page. */
  resize(request: { tabId: string; bounds: AppViewPlace }): Promise<AppViewAnswer>;
  loadURL(request: { tabId: string; url: string }): Promise<AppViewAnswer>;
  /** What the user knows the app by, for when it asks something. */
  setName(request: { tabId: string; name: string }): Promise<AppViewAnswer>;
  reload(request: { tabId: string }): Promise<AppViewAnswer>;
  stop(request: { tabId: string }): Promise<AppViewAnswer>;
  goBack(request: { tabId: string }): Promise<AppViewAnswer>;
  goForward(request: { tabId: string }): Promise<AppViewAnswer>;
  /** Closes them when they are open. */
  openDevTools(request: { tabId: string }): Promise<AppViewAnswer>;
  /** Whether something that was typed would be lost with the page. When that is to come back, only what can't be kept counts. */
  asksBeforeLeaving(request: { tabId: string; comesBack?: boolean }): Promise<boolean | null>;
  /** What would be lost with the page. */
  readPage(request: { tabId: string }): Promise<KeptPage | null>;
  /** Gives that back to the view that the tab is going to have. */
  takeOverPage(request: { tabId: string; page: KeptPage }): Promise<AppViewAnswer>;
  requestServiceWorkerUpdate(request: { tabId: string }): Promise<AppViewAnswer>;
  onEvent(listener: (event: AppViewEvent) => void): () => void;
}
