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
  /** Why nothing of this type could be read or stored, as a sentence for the user. */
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

/** What `run` would bring now. */
export interface BrowserImportPreview {
  counts: BrowserImportCounts;
}

/** The page puts the cookies into the space's browser profile and opens the tabs. */
export interface BrowserImportRun extends BrowserImportPreview {
  cookies: ImportedCookie[];
  tabs: ImportedTab[];
}
