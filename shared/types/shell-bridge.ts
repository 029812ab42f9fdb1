import type { AccountsBridge } from "./accounts.ts";
import type { AmbientBridge } from "./ambient.ts";
import type { RuntimeErrorsBridge } from "./analytics.ts";
import type { AppViewsBridge } from "./app-view.ts";
import type {
  BrowserBridge,
  BrowserTabMove,
  BrowserTabMoved,
  SiteInfoBridge,
} from "./browser-bridge.ts";
import type { ComputerBridge, DaemonStatus } from "./daemon.ts";
import type { FocusBridge } from "./focus.ts";
import type { NativeMenuItemSpec } from "./menu.ts";
import type {
  BrowserImportBridge,
  ExtensionPairing,
  ExtensionPairingResult,
} from "./other-browsers.ts";
import type { OverlayBridge } from "./overlay.ts";
import type {
  DialogBridge,
  OpenedPath,
  PdfExport,
  PdfExportResult,
  QuitBridge,
} from "./shell-dialogs.ts";
import type { ShellShortcuts } from "./shell-shortcuts.ts";
import type { AuthBridge } from "./sign-in.ts";
import type { TabsBridge } from "./tab-drag.ts";
import type { TabSignalsBridge } from "./tab-signals.ts";
import type { UpdateBridge } from "./updates.ts";
import type { DownloadReport, WindowsBridge } from "./windows.ts";

/** What the desktop shell offers a page; a family or call that a shell lacks is skipped. */
export interface ShellBridge extends ShellShortcuts, Partial<TabSignalsBridge> {
  platform?: string;
  /** Which build of the program the shell is. Its page may be of another: it comes from the service. */
  build?: number;
  /** Whether the local daemon started the program. */
  daemonLaunched?: boolean;
  windowAppearance?: { nativeGlassEnabled?: boolean; rootOverlayBackground?: string };
  /** For who drives the program. */
  e2e?: {
    profileName: string | null;
    /** Has a program go on that is to end when nobody drives it any more. */
    heartbeat(): void;
  };
  window?: HostWindow;
  windowOps?: { newWindow(): void; closeFocused(): void };
  accounts?: AccountsBridge;
  /** Where the voice assistant has a window of its own. */
  ambient?: AmbientBridge;
  apps?: {
    setIdentityToken(installId: string, token: string, expiresAtMs: number): Promise<void>;
    /** Without an id every token goes. */
    clearIdentityToken(installId?: string): Promise<void>;
  };
  tabs?: TabsBridge;
  device?: {
    getId(): Promise<string>;
    getName(): Promise<string>;
    /** By which the service knows the device's computer, whichever of its users has registered that. */
    getMachineToken(): Promise<string | null>;
  };
  daemon?: { getStatus(): Promise<DaemonStatus> };
  /** Whether the user's own service answers at its port, and not another user of this machine. */
  service?: { isOwn(): Promise<boolean> };
  auth?: AuthBridge;
  focus?: FocusBridge;
  quit?: QuitBridge;
  dialog?: DialogBridge;
  update?: UpdateBridge;
  runtimeErrors?: RuntimeErrorsBridge;
  /** Absent in the page that draws the panels. */
  overlay?: OverlayBridge;
  menu?: MenuCommands & {
    /** In whichever page of the window has the keyboard. */
    selectAll?(): Promise<void>;
    /** Answers the id of the chosen item; null when the menu closes without a choice. */
    showContextMenu?(
      items: NativeMenuItemSpec[],
      point: Omit<MenuRequest, "items">,
    ): Promise<string | null>;
    setLoggedIn?(isLoggedIn: boolean): void;
    setContextMenuLabels?(labels: Record<string, string>): void;
  };
  /** Copies of remote pictures; each answers a data address. */
  asset?: {
    read(id: string): Promise<string | null>;
    writeRemote(
      id: string,
      url: string,
      headers: Record<string, string>,
      colorScheme: "light" | "dark",
    ): Promise<{ uri: string; contentType: string | null } | null>;
    delete(id: string): Promise<void>;
  };
  export?: {
    htmlToPdf(document: PdfExport): Promise<PdfExportResult>;
  };
  /** The folders of this device in which documents have addresses, by the ids of their containers. */
  mount?: {
    registerRoot(containerId: string, absRoot: string): Promise<unknown>;
    clearRoot(containerId: string): Promise<unknown>;
  };
  defaultBrowser?: {
    isDefault(): Promise<boolean>;
    requestDefault(): Promise<boolean>;
  };
  browserImport?: BrowserImportBridge;
  browser?: ViewFamily &
    Partial<BrowserBridge> & {
      notifyBootOverlayShown?(): void;
      /** Has the shell measure how much memory its pages take. */
      requestMemoryPoll?(): void;
      /** Without a window it goes to a new one. */
      moveTabToWindow?(move: BrowserTabMove): Promise<BrowserTabMoved>;
    };
  siteInfo?: SiteInfoBridge;
  extensions?: {
    /** Whether the user has to tell a password manager of this device that the program may ask it. */
    probeOnePasswordNudge(): Promise<{ shouldNudge: boolean; reason?: string }>;
  };
  app?: ViewFamily & AppViewsBridge;
  shell?: {
    setAppFrameUnderlay?(color: string): void;
    /** Opens a link as if it had been clicked in the window. */
    openExternal?(url: string): Promise<void>;
    /** For web addresses only. */
    openSystemBrowser?(url: string): Promise<{ success: boolean }>;
    writeClipboard?(text: string): Promise<void>;
    /** Shows a folder or file of this device in the system's own program. "~" is the user's home. */
    openPath?(path: string): Promise<OpenedPath>;
    /** The names of the user's own browsers, as far as the program knows them. */
    detectBrowsers?(): Promise<string[]>;
    /** Has such a browser, or else the system's default one, open the page on which its extension is paired. */
    pairExtension?(pairing: ExtensionPairing): Promise<ExtensionPairingResult>;
  };
  /** Where a file lies that was dropped here or chosen; empty when the shell can't tell. */
  getPathForFile?(file: File): string;
  /** Links from outside the page. Those that came before anybody listened go to the first listener. */
  onOpenFromOS?(listener: (event: OpenFromOsEvent) => void): () => void;
}

export interface MenuRequest {
  items: NativeMenuItemSpec[];
  /** In the page; at the pointer unless given. */
  x?: number;
  y?: number;
  /** Begins on the first item. */
  isByKey?: boolean;
}

/** What the user chooses in the application menu, for the page to carry out. */
type MenuCommands = {
  [Command in
    | "CloseTab"
    | "NewTab"
    | "NewIncognitoTab"
    | "ReopenTab"
    | "PrevTab"
    | "NextTab"
    | "ToggleBookmark"
    | "ToggleBookmarksBar"
    | "ImportBrowserData" as `on${Command}`]?: (listener: () => void) => () => void;
};

export interface OpenFromOsEvent {
  url: string;
  /** An app, a document or an extension in the program has the link, where the user may be writing. */
  isByPage?: boolean;
}

/** The operations of the window that a page sits in. */
export interface HostWindow extends Partial<WindowsBridge> {
  /** Empty for a page that lies in no window of the shell. */
  id?: string;
  getId?(): Promise<string | null>;
  /** How long the user has been in another window or program. */
  getAwayMs?(): Promise<number>;
  /** All open windows, the oldest first, and then those that can be opened again. */
  list?(): Promise<{ id: string; title: string; isClosed?: boolean }[]>;
  close?(): void;
  minimize?(): void;
  toggleFullScreen?(): void;
  toggleMaximize?(): void;
  /** Maximises or minimises the window, as the system is set to. */
  titleBarDoubleClick?(): void;
  onFullScreenChange?(listener: (isFullScreen: boolean) => void): () => void;
  onMaximizedChange?(listener: (isMaximized: boolean) => void): () => void;
  /** The pointer enters or leaves the left edge of a native view, where the page cannot see it. */
  onEdgePeek?(listener: (isEntering: boolean) => void): () => void;
  /** A page of the window saves a file. */
  onDownload?(listener: (report: DownloadReport) => void): () => void;
}

/** Native views lie above the page: while a source suspends them, page content shows there. */
interface ViewFamily {
  setActiveViewSuspended?(request: ViewSuspension): void;
}

export interface ViewSuspension {
  source: ViewSuspendSource;
  suspended: boolean;
  /** A suspended view is silent unless this is false. */
  muteAudio?: boolean;
}

export type ViewSuspendSource =
  "boot-overlay" | "sync-gate" | "fullscreen-gate" | "app-surface" | "sidebar-peek" | "shell-modal";

declare global {
  interface Window {
    /** Absent in an ordinary browser. */
    tovane?: ShellBridge;
    tovaneComputer?: ComputerBridge;
  }
}
