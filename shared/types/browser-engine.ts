// What windows, agents and the shell say to each other of the web pages in tabs.

/** Names a tab exactly, for one operation. */
export interface EngineTabIdentity {
  browserTabId: string;
  sessionId: string;
  profileId: string;
  /** By which this one operation can be cancelled. */
  operationId: string;
  /** The navigation that the caller last saw. */
  navigationGeneration: number;
}

export interface EngineTabStatus {
  browserTabId: string;
  sessionId: string;
  profileId: string;
  url: string;
  title: string;
  navigationGeneration: number;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** A form has led there: to load it again sends that again. */
  isPosted?: boolean;
  /** Why the address has not opened. An error of Chromium's own stands in the page's place. */
  failure?: EngineEventPayloads["navigation_failed"];
}

/** Where a tab has been, the oldest first. */
export interface TabHistory {
  addresses: string[];
  /** The position of the shown one among them. */
  position: number;
}

export type BrowserResult<Value = undefined> =
  { ok: true; value: Value } | { ok: false; code: BrowserErrorCode; message: string };

/** What the agent hears where the user would be asked. */
export const holdsTypedText =
  'The page holds typed text that would be lost. Send it first, or repeat this with {"discard": true} if nobody needs it.';

export type BrowserErrorCode =
  | "tab_not_found"
  | "profile_not_found"
  /** The caller means an earlier page than the one that shows. */
  | "browser_ref_stale"
  | "navigation_failed"
  | "cancelled"
  | "failed";

/** Why a running operation was ended. */
export type CancelReason = "provider_cancelled" | "tab_closed" | "navigation";

export type EditAction = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

/** In the lengths of the page, or of an embedded document in it. */
export interface PagePoint {
  x: number;
  y: number;
  frameId?: string;
}

export interface Press {
  button: "left" | "right";
  count: number;
}

export interface PageScript {
  script: string;
  world?: "page";
  frameId?: string;
  paints?: boolean;
  acts?: boolean;
}

export interface FrameValue {
  frameId: string;
  value: unknown;
}

/** What a page asks by `alert` and the like, and stands still for. "sign-in" is for the user alone to answer. */
export interface PageQuestion {
  type: "alert" | "confirm" | "prompt" | "sign-in";
  text: string;
}

export interface ConsoleLine {
  level: "debug" | "info" | "warning" | "error";
  text: string;
  /** The address of the script. */
  source: string;
  line: number;
}

/** Something that a page has loaded or sent, as far as it is known. */
export interface NetworkRequest {
  method: string;
  url: string;
  status?: number;
  statusText?: string;
  resourceType?: string;
  fromCache?: boolean;
  durationMs?: number;
  sizeBytes?: number;
  failed?: boolean;
  errorText?: string;
  requestHeaders?: Record<string, string>;
  responseHeaders?: Record<string, string>;
  requestBody?: string;
  responseBody?: string;
}

export interface FindResult {
  /** From 1; 0 when there is none. */
  active: number;
  total: number;
  /** Chromium draws it as a picture, and nobody can search that. */
  isPdf?: boolean;
}

/** Fields that a type does not name are absent. */
export interface EngineEventPayloads {
  navigation_started: undefined;
  navigation_committed: {
    url: string;
    canGoBack: boolean;
    canGoForward: boolean;
    /** Neither the user nor the program has led the page there. */
    isByItself: boolean;
    /** By Back or Forward, whoever has pressed that. */
    isReturn: boolean;
    /** The last addresses of the tab, without logins, for when it is made anew. */
    history: TabHistory;
  };
  navigation_finished: undefined;
  navigation_failed: { url: string; errorCode: number; message: string };
  title_changed: { title: string };
  favicon_changed: { favicon: string | null };
  theme_color_changed: { color: string | null; topEdgeUniform: boolean; canvasDark: boolean };
  media_changed: { playing: boolean };
  html_fullscreen_changed: { isFullScreen: boolean };
  tab_message: { message: TabMessage };
  /** The ad blocker has kept something away from the page. */
  /** `pageUrl` is that of the document that wanted it. The tab may not have told of that yet. */
  adblock_blocked: { url: string; pageUrl: string };
  /** The user has pressed the button of the extension store. */
  extension_requested: { extensionId: string; name: string };
  /** The page saves a file, also after its tab has closed. */
  download: PageDownload;
  crash: { reason: string };
  hanging_changed: { isHanging: boolean };
  /** The page was opened by another, and one of them has closed it. */
  close_requested: undefined;
  tab_shown: undefined;
  tab_focused: undefined;
  tab_destroyed: undefined;
}

export interface PageDownload {
  id: string;
  state: DownloadState;
  fileName: string;
  url: string;
  mimeType?: string;
  /** 0 unless the site tells. */
  totalBytes: number;
  bytesReceived: number;
  /** Where it lies once it is whole. */
  tempPath: string | null;
}

/** A file that has arrived. */
export interface SavedPageFile {
  id: string;
  fileName: string;
  /** On this device, until the program ends. */
  path: string;
  sizeBytes: number;
}

export type DownloadState = "started" | "progress" | DownloadEnd;

export type DownloadEnd = "completed" | "cancelled" | "interrupted";

export type EngineEvent = {
  [Type in keyof EngineEventPayloads]: {
    type: Type;
    browserTabId: string;
    sessionId: string;
    profileId: string;
    navigationGeneration: number;
    at: number;
    payload: EngineEventPayloads[Type];
  };
}[keyof EngineEventPayloads];

/** What a script of ours in a web page tells the client. */
export interface TabMessage {
  __tovane_tab_msg__: true;
  type: string;
  payload: unknown;
}

/** For the pages of one partition. */
export interface AdblockSettings {
  partition: string;
  enabled: boolean;
  /** Hosts whose pages load everything. */
  allowlist: string[];
}

export type SitePermission = "allow" | "deny" | "ask";

export interface SiteInfoRecord {
  url: string;
  origin: string;
  isSecure: boolean;
  certificate: SiteCertificate | null;
  cookieCount: number;
  /** How many cookies each domain has. */
  cookieDomains: Record<string, number>;
  permissions: Record<string, SitePermission>;
}

export interface SiteCertificate {
  /** Whether somebody vouches for it, now and for this site. */
  isValid: boolean;
  subjectName: string;
  subject: { organizations: string[]; organizationUnits: string[] };
  issuerName: string;
  issuer: { organizations: string[] };
  /** Seconds since 1970. */
  validStart: number;
  validExpiry: number;
  /** SHA-256. */
  fingerprint?: string;
}

/**
 * Editors with a text of their own: they undo or misread what is written into the page, but take what is pasted. It is a list
 * of names, as no property tells them apart, and a paste costs others their empty lines.
 */
export const pastedEditors =
  ".ck-editor__editable, [data-lexical-editor], [data-slate-editor], .public-DraftEditor-content, .monaco-editor *, trix-editor";
