import type { ImportedCookie } from "./other-browsers.ts";

export const browserImportDataTypes = [
  "bookmarks",
  "history",
  "downloads",
  "tabs",
  "cookies",
  "passwords",
] as const;
export type BrowserImportDataType = (typeof browserImportDataTypes)[number];

/** The history has two: pages, and visits of them. */
export type BrowserImportCountKey =
  "bookmarks" | "historyUrls" | "historyVisits" | "downloads" | "tabs" | "cookies" | "passwords";

export interface BrowserImportCount {
  imported: number;
  /** What was there already. */
  skipped: number;
  /** Why nothing of this type could be read or stored, or what is missing, as a sentence for the user. */
  error?: string;
}

/** Only types that were asked for have theirs. */
export type BrowserImportCounts = Partial<Record<BrowserImportCountKey, BrowserImportCount>>;

export interface DetectedBrowser {
  id: string;
  displayName: string;
  /** Each name once; the first is the default. */
  profiles: string[];
  engine: "chromium" | "firefox" | "safari";
}

/** Below `/spaces/:id/browsers/import/`, `detect` takes the computer alone; `scan` and `run` all. */
export interface BrowserImportRequest {
  computerId: string;
  browser: string;
  profile: string;
  include: BrowserImportDataType[];
  masterPassword?: string;
  passwordsCsvPath?: string;
}

export interface ImportedTab {
  url: string;
  title?: string;
}

/** A folder has children, and no address. */
export interface ImportedBookmark {
  title: string;
  url?: string;
  faviconUrl?: string | null;
  addedAt?: number;
  children?: ImportedBookmark[];
}

/** By the kinds of the root folders. */
export type ImportedBookmarks = Partial<Record<"bar" | "other" | "mobile", ImportedBookmark[]>>;

export interface BrowserImportDetection {
  browsers: DetectedBrowser[];
}

export interface BrowserImportPreview {
  counts: BrowserImportCounts;
}

/**
 * The page puts the cookies into the space's browser profile and opens the tabs. After a scan it only sees which of them
 * are new there, for which the cookies come without their values.
 */
export interface BrowserImportRun extends BrowserImportPreview {
  cookies: ImportedCookie[];
  tabs: ImportedTab[];
}

// What a device reads out of a profile, in records of one type each.

export type ImportedVisit = [
  time: number,
  transition: "link" | "typed" | "reload" | "back_forward",
];

export interface ImportedPage {
  url: string;
  title: string | null;
  /** No two at the same time. */
  visits: ImportedVisit[];
}

export interface ImportedDownload {
  url: string;
  filename: string;
  mimeType: string | null;
  totalBytes: number;
  state: "completed" | "cancelled" | "interrupted";
  startedAt: number;
  completedAt: number | null;
  /** Null when the file is not there any more. */
  path: string | null;
}

export interface ImportedLogin {
  url: string;
  username: string;
  password: string;
}

export interface ImportedRecords {
  /** One record has them all. */
  bookmarks: ImportedBookmarks;
  history: ImportedPage;
  downloads: ImportedDownload;
  tabs: ImportedTab;
  cookies: ImportedCookie;
  passwords: ImportedLogin;
}

/** What the service asks of a device. */
export interface BrowserImportMethods {
  "browser-import.detect": { params: Record<string, never>; result: DetectedBrowser[] };
  /**
   * The records come before the answer, as lines of JSON in `rpc-part`s. The answer tells what had to be left out, as
   * sentences for the user.
   */
  "browser-import.read": { params: ProfileQuestion; result: string | null };
}

export interface ProfileQuestion
  extends Pick<
    BrowserImportRequest,
    "browser" | "profile" | "masterPassword" | "passwordsCsvPath"
  > {
  type: BrowserImportDataType;
}
