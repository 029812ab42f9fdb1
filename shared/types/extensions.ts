/** What the user is told of an extension. */
export interface ExtensionDescription {
  name: string;
  description?: string;
  iconDataUrl: string | null;
  /** Names of Chrome's extension API. */
  permissions: string[];
  /** Patterns of the addresses that it acts on. */
  hostPermissions: string[];
  requiresHostAcknowledgement: boolean;
}

/** An extension whose files lie on this device. */
export interface ChromeWebStoreBundle extends ExtensionDescription {
  extensionId: string;
  version: string;
  /** Of the package that the store has sent. */
  bundleHash: string;
  bundleDir: string;
  /** Why it can't run here, if so. */
  refusal?: string;
}

export interface WantedExtensionBundle {
  extensionId: string;
  /** With both, the files that lie here are taken, if they are that version. */
  expectedVersion?: string | null;
  expectedHash?: string | null;
}

/** How far the user lets an extension reach, and never further than its manifest does. */
export interface SiteAccess {
  mode: SiteAccessMode;
  /** Origins, for the mode "this-site". */
  sites: string[];
}

export type SiteAccessMode = "on-click" | "this-site" | "all-sites";

/** What happened, for the extensions that listen to it. */
export interface ChromeEvent {
  /** Names of Chrome's extension API, such as "bookmarks.onMoved". */
  name: string;
  values: unknown[];
}

/** A tab whose page is yet to open, as those of the last time are until the user looks at them. */
export interface RestingTab {
  browserTabId: string;
  title: string;
  url: string;
  favicon?: string | null;
}

export interface RestingTabs {
  /** In which their pages will open. */
  partition: string;
  tabs: RestingTab[];
}

/** What an extension has made of its button. What is missing is as for all tabs, or as its manifest has it. */
export interface ActionLook {
  /** By which extensions know the tab. Null for all tabs. */
  tabId: number | null;
  title?: string;
  /** An address that holds the picture. */
  icon?: string;
  badge?: string;
  /** Colors of CSS. */
  badgeBackground?: string;
  badgeColor?: string;
  /** False for one that the extension has switched off. */
  isEnabled?: boolean;
}

export interface ExtensionCommand {
  name: string;
  description: string;
  /** As manifests have it, such as "Alt+Shift+S". Empty for one without a key. */
  shortcut: string;
}

/** A row below the address field. */
export interface ExtensionOmniboxSuggestion {
  /** What the extension gets when the user chooses it. */
  content: string;
  /** Marked up by elements such as `<match>`. */
  description: string;
}
