import type {
  ContextMenuDetails,
  DesktopHost,
  MenuItem,
  RequestRule,
  WebContents,
} from "#platform/desktop/contract.ts";
import type {
  ActionLook,
  ExtensionCommand,
  ExtensionOmniboxSuggestion,
  SiteAccess,
} from "#shared/types/extensions.ts";

/** The modules in `src/`, by their names. */
export interface ExtensionRuntimeModules {
  "runtime-version": { getRuntimeVersion(): string };
  logger: { setLogger(logger: RuntimeLogger): void; log(event: RuntimeLogEvent): void };
  "ipc-client": {
    installChromeApiIpc(scope: object, request: (...values: unknown[]) => Promise<unknown>): void;
  };
  "partition-runtime": { createPartitionRuntime(options: RuntimeOptions): PartitionRuntime };
}

export type RuntimeLogLevel = "debug" | "info" | "warn" | "error";

export interface RuntimeLogger {
  /** Events below it do not reach the sink. */
  level: RuntimeLogLevel;
  sink(event: RuntimeLogEvent): void;
}

export interface RuntimeLogEvent {
  level: RuntimeLogLevel;
  /** The part of the runtime that speaks. */
  source: string;
  message: string;
  context?: Record<string, unknown>;
  err?: Partial<Error>;
}

/** The extensions of one partition. Each is named by the id under which it was loaded, which is Chrome's. */
export interface ExtensionRuntimeHandle {
  contextMenus: {
    /** Empty when nothing fits. A click on an item reaches the extension. */
    template(extensionId: string, options: MenuTemplateOptions): MenuItem[];
  };
  /** Events reach an extension whose worker rests too: they start it. */
  action: { looks(extensionId: string): ActionLook[] };
  frameListeners: { dispatch(extensionId: string, eventName: string, ...values: unknown[]): void };
  commands: {
    /** The commands of its manifest, with the keys that hold. */
    list(extensionId: string): ExtensionCommand[];
    /** Takes the keys that the user has chosen in place of the extension's own, by the names of its commands. */
    setShortcuts(extensionId: string, shortcuts: Record<string, string>): void;
    /** The user has pressed the key of a command, in a tab if it is given. */
    fire(extensionId: string, name: string, browserTabId: string | null): void;
  };
  /** Where its user types a keyword of the extension into the address field. */
  omnibox: {
    notifyInputStarted(extensionId: string): void;
    notifyInputChanged(extensionId: string, text: string): Promise<ExtensionOmniboxSuggestion[]>;
    notifyInputEntered(extensionId: string, text: string, disposition: string): void;
    notifyInputCancelled(extensionId: string): void;
    getDefaultSuggestion(extensionId: string): { description: string } | null;
  };
}

/** As `chrome.contextMenus.create` takes it. */
export interface ExtensionMenuItem {
  id: string;
  title?: string;
  contexts?: string[];
  parentId?: string | number;
  type?: string;
  enabled?: boolean;
  visible?: boolean;
  checked?: boolean;
  documentUrlPatterns?: string[];
  targetUrlPatterns?: string[];
}

export interface MenuTemplateOptions {
  /** Items that lie below one that is left out go too. */
  filterItem(item: ExtensionMenuItem): boolean;
  /** What was clicked in a tab, which the extension is told. */
  clicked?: { browserTabId: string; details?: ContextMenuDetails };
}

// ------------------------------------------------------------------------------------ the engine

/** What the browser engine does with it besides. */
export interface PartitionRuntime extends ExtensionRuntimeHandle {
  loadedExtensions: { list(): LoadedExtension[] };
  /** Reads an unpacked extension. */
  bootstrapExtension(folder: string): Promise<LoadedExtension>;
  /** From now on it runs, also in pages that have opened since the user installed it. */
  registerLoadedExtension(
    extension: LoadedExtension,
    access: SiteAccess,
    installedAt: number,
  ): Promise<void>;
  unloadExtension(extensionId: string): void;
  setSiteAccess(extensionId: string, access: SiteAccess): void;
  /** The user has pressed its button beside that tab, for which it may have a side panel. */
  pressAction(extensionId: string, tabId: number, hasPanel: boolean): Promise<ActionOutcome>;
  /** Whether a page may lead its tab to that page of an extension. */
  mayLead(fromUrl: string, url: string): boolean;
  /** It ends, and may begin anew afterwards. Answers the folders that were removed. */
  clearData(extensionId: string, runsAgain: boolean): Promise<string[]>;
  dispose(): void;
}

/** What a press on the button of an extension opens. When that is nothing, the extension has heard of the press. */
export interface ActionOutcome {
  popupUrl: string | null;
  opensPanel: boolean;
}

export interface LoadedExtension {
  id: string;
  /** In the user's language. */
  name: string;
  folder: string;
  manifest: Record<string, unknown>;
}

export interface RuntimeOptions {
  host: DesktopHost;
  partition: string;
  /** Made when something is stored. */
  storageFolder: string;
  /** What each version of an extension keeps until the program ends, also while none of it runs. */
  sessionValues: Map<string, Record<string, unknown>>;
  /** With its port, if it has one of its own. */
  storeHost: string;
  /** Patterns of where the program itself serves: it trusts what asks there, and shows what only the user may read. */
  ownServers: readonly string[];
  tabs: RuntimeTabs;
  /** What extensions make of the requests of the partition's pages. Null while they have no rules. */
  setRequestRule(rule: RequestRule | null): void;
  /** An extension has changed the looks of its button. */
  tellAction(extensionId: string): void;
  /** Calls that the runtime leaves to others. */
  answerCall(call: LeftCall): Promise<unknown>;
}

export interface LeftCall {
  extensionId: string;
  /** Such as "tabs.query". */
  type: string;
  payload: unknown;
  /** The user has called the extension just now, as by its button. */
  isCalled: boolean;
  /** In which the extension has called; a worker has none. */
  page?: WebContents;
}

/** The tabs of the partition, by the numbers that extensions know. */
export interface RuntimeTabs {
  /** As `chrome.tabs` has it. Null for a page that is no tab's. */
  of(page: WebContents): ChromeTab | null;
  describe(browserTabId: string): ChromeTab | undefined;
  /** Null for a tab without a page. */
  pageOf(tabId: number): WebContents | null;
  /** The tab that the user looks at, if it is one of the partition. */
  active(): ChromeTab | undefined;
}

export interface ChromeTab {
  id: number;
  index: number;
  windowId: number;
  active: boolean;
  highlighted: boolean;
  pinned: boolean;
  incognito: boolean;
  audible: boolean;
  discarded: boolean;
  status: "loading" | "complete" | "unloaded";
  title: string;
  url: string;
  favIconUrl?: string;
}
