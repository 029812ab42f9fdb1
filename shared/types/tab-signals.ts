/** What the shell tells of the program's memory, its tabs and their views. */

export interface MemorySample {
  /** In kilobytes, like all figures here. */
  system: { total: number; free: number };
  /** Of each process of the program. */
  appMetrics: { pid: number; memory: { workingSetSize: number; peakWorkingSetSize: number } }[];
}

export interface TabSnapshotImage {
  /** A PNG. */
  dataUrl: string;
  width: number;
  height: number;
  capturedAt: number;
}

/** Shows the whole page of a window: to take a part of it, Chromium would move the page before the user's eyes. */
export interface WindowPicture extends TabSnapshotImage {
  /** What was asked for, with `width` and `height`. In parts of the picture's size, from 0 to 1. */
  area: { x: number; y: number; width: number; height: number };
}

export interface TabNativeSignals {
  audible: boolean;
  /** Of the page's process; 0 while it is unknown. */
  pid: number;
  workingSetKB: number;
  /** Which share that: several pages of one site have one process. */
  pagesInProcess: number;
  devToolsOpen: boolean;
  hasValidCommittedUrl: boolean;
  isPdf: boolean;
  /** A page that this one has opened, or that has opened it, and to which it may still have something to say. */
  hasPartner: boolean;
  isBeingCaptured: boolean;
  isFullscreen: boolean;
  isPictureInPicture: boolean;
}

export interface TabSignalsBridge {
  memory: { sample(): Promise<MemorySample> };
  /** Each answers null when there is nothing to see. */
  snapshots: {
    captureBrowserTab(tabId: string, coversSecrets?: boolean): Promise<TabSnapshotImage | null>;
    captureAppTab(tabId: string, coversSecrets?: boolean): Promise<TabSnapshotImage | null>;
    /** Of the client's page, without the views above it. */
    captureShell(
      rect?: { x: number; y: number; width: number; height: number } | null,
    ): Promise<WindowPicture | null>;
  };
  /** A frozen tab keeps its page, which goes on as any other out of sight. */
  tabLifecycle: {
    freeze(tabId: string): Promise<boolean>;
    unfreeze(tabId: string): Promise<boolean>;
    /** While its page is covered, that paints where nobody sees it, and the client has a picture in its place. */
    cover(tabId: string, isCovered: boolean): Promise<void>;
  };
  tabSignals: { sample(tabId: string): Promise<TabNativeSignals | null> };
  /** For whoever looks into the running program. */
  debug: {
    /** Of all windows. */
    listViews(): Promise<ManagedViewEntry[]>;
    captureView(tabId: string): Promise<TabSnapshotImage | { error: string }>;
    /** Of the page's own window, the lowest first. */
    childViewStack(): Promise<unknown>;
    /** The token with which a request there would go out. */
    appIdentityForUrl(url: string): Promise<string | null>;
    createWindow(): Promise<string>;
  };
}

export interface ManagedViewEntry {
  kind: "app" | "browser";
  tabId: string;
  url: string;
  width: number;
  height: number;
}
