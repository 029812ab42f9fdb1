import type {
  ActionLook,
  ChromeEvent,
  ChromeWebStoreBundle,
  ExtensionCommand,
  ExtensionOmniboxSuggestion,
  RestingTabs,
  SiteAccess,
} from "./extensions.ts";
import type { PanelRect } from "./overlay.ts";

/** By which a page has the shell run the extensions of its space. */
export interface ExtensionsBridge {
  /** Takes what the store has now. */
  installChromeExtension(extension: { extensionId: string }): Promise<ChromeWebStoreBundle>;
  /** Takes the files that lie on this device, if they are these. */
  materializeExtensionBundle(extension: {
    extensionId: string;
    version: string;
    bundleHash: string;
  }): Promise<ChromeWebStoreBundle>;
  /** Has the pages of a partition run these extensions, and no others. */
  syncExtensions(sync: ExtensionSync): Promise<ExtensionAction[]>;
  /** The window shows it no longer. */
  deactivatePartition(profile: { profileId: string; partition: string }): Promise<void>;
  /** The user has pressed the button of an extension. */
  toggleExtensionPopup(press: ExtensionPress): Promise<void>;
  showExtensionActionContextMenu(request: ExtensionMenuRequest): Promise<void>;
  /** It runs anew then, with nothing stored. */
  resetExtensionData(extension: ExtensionActionRequest): Promise<void>;
  /** Ends it, and removes what it has stored for any space on this device. */
  uninstallExtension(extension: { browserExtensionId: string }): Promise<void>;
  onExtensionActionMenuAction(
    listener: (choice: ExtensionActionRequest & { action: ExtensionActionMenuAction }) => void,
  ): () => void;
  onExtensionLooksChanged(listener: (change: ExtensionLooks) => void): () => void;
  /** The user has pressed the store's button in a tab. */
  onExtensionInstallRequested(listener: (request: ExtensionInstallRequest) => void): () => void;
  onExtensionipcClientRequest(listener: (request: ExtensionProductRequest) => void): () => void;
  resolveExtensionipcClientRequest(answer: ExtensionProductAnswer): Promise<void>;
  /** Tells the extensions of a partition what has happened. Where several windows show it, one speaks for all. */
  fireChromeEventAll(told: { partition: string; events: ChromeEvent[] }): Promise<void>;
  /** All of the window. The extensions of their partition know them too. */
  setRestingTabs(resting: RestingTabs): void;
  sidePanel: SidePanelBridge;
  omnibox: OmniboxBridge;
  /** The user has pressed the key of a command, in a tab if it is given. */
  fireExtensionCommand(command: {
    extensionId: string;
    command: string;
    browserTabId: string | null;
  }): void;
}

/** Tells an extension what the user types behind its keyword. */
export interface OmniboxBridge {
  /** Answers what Enter does before anything is proposed. */
  start(input: { extensionId: string }): Promise<{ description: string } | null>;
  change(input: { extensionId: string; text: string }): Promise<ExtensionOmniboxSuggestion[]>;
  enter(input: { extensionId: string; text: string; disposition: string }): void;
  cancel(input: { extensionId: string }): void;
}

/** The pages that extensions show beside those of the window's tabs. */
export interface SidePanelBridge {
  list(): Promise<OpenSidePanel[]>;
  onChanged(listener: (panels: OpenSidePanel[]) => void): () => void;
  setBounds(place: { browserTabId: string; bounds: PanelRect }): void;
  setVisible(state: { browserTabId: string; isVisible: boolean }): void;
  focus(panel: { browserTabId: string }): void;
  close(panel: { browserTabId: string }): void;
}

export interface OpenSidePanel {
  browserTabId: string;
  /** The id of the extension's row. */
  appId: string;
  title: string;
}

/** By the id of its row, and beside which tab its button was pressed. */
export interface ExtensionActionRequest {
  browserTabId: string;
  browserExtensionId: string;
}

export interface ExtensionPress extends ExtensionActionRequest {
  /** The button, in the window's page. */
  anchor: PanelRect;
}

export interface ExtensionMenuRequest extends ExtensionActionRequest {
  isPinned: boolean;
  x: number;
  y: number;
}

/** What was chosen in the menu of an extension's button. */
export type ExtensionActionMenuAction =
  | { type: "openUrl"; url: string }
  | { type: "manage" }
  | { type: "unpin" }
  | { type: "resetData" }
  | { type: "remove" };

export interface ExtensionInstallRequest {
  tabId: string;
  /** Chrome's. */
  extensionId: string;
  /** Empty when nobody knows it yet. */
  name: string;
}

export interface ExtensionSync {
  profileId: string;
  partition: string;
  extensions: ExtensionSyncEntry[];
}

export interface ExtensionSyncEntry {
  /** Of its row. */
  browserExtensionId: string;
  chromeExtensionId: string;
  /** Null while its files are on their way. What the partition has of it stays until then. */
  bundleDir: string | null;
  bundleHash: string;
  name: string;
  siteAccess: SiteAccess;
  /** By the user, on whichever device. */
  installedAt: number;
  /** Keys that the user has chosen in place of the extension's own, by the names of its commands. */
  shortcuts: Record<string, string>;
}

/** What the toolbar shows of an extension that runs. */
export interface ExtensionAction {
  browserExtensionId: string;
  /** Under which it runs. */
  extensionId: string;
  title: string;
  hasPopup: boolean;
  optionsPath?: string;
  homepageUrl?: string;
  commands: ExtensionCommand[];
  looks: ActionLook[];
  /** Begins a text for it in the address field. */
  keyword?: string;
}

/** What an extension has made of its button by now. */
export type ExtensionLooks = Pick<ExtensionAction, "browserExtensionId" | "looks">;

/** A call of an extension that only the client's page can answer. */
export interface ExtensionProductRequest {
  requestId: string;
  /** The id of the extension's row. */
  appId: string;
  extensionId: string;
  /** Such as "bookmarks.search". */
  type: string;
  payload: unknown;
  /** The user has called the extension just now, as by its button. */
  isCalled: boolean;
}

export interface ExtensionProductAnswer {
  requestId: string;
  result?: unknown;
  error?: string;
}
