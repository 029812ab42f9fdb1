import type { TabHistory } from "./browser-engine.ts";

/** What a remote desktop brings to the front when it opens. */
export type DesktopFocusTarget =
  | { type: "browser-tab"; browserTabId: string }
  | { type: "terminal-session"; sessionId: string }
  | { type: "tovane-tab"; tabType: string; tabId: string };

export type FileLocation =
  | { type: "container"; spaceId: string; containerId: string; path: string; driveItemId?: string }
  | { type: "computer"; spaceId: string; computerId: string; path: string };

export interface ThreadTabConfig {
  type: "thread";
  threadId: string;
  title?: string;
  scrollToMessageId?: string;
  scrollToSegmentId?: string;
}

export interface NewTabConfig {
  type: "new";
  defaultMode?: "chat" | "browse";
  incognito?: boolean;
  // The rest is never stored, and never taken from outside.
  /** `isOffered`: the user has written none of it. */
  input?: { text?: string; isOffered?: boolean };
  /** What a link wants to have asked. The user decides whether it goes into the box. */
  proposal?: string;
  allowIncognito?: boolean;
  conversationOnly?: boolean;
  computerLanding?: boolean;
}

export interface BrowserTabConfig {
  type: "browser";
  url?: string;
  browserTabId?: string;
  title?: string;
  computerId?: string;
  incognito?: boolean;
  favicon?: string;
  themeColor?: string;
  topEdgeColor?: string;
  /** In steps, as Chromium counts them. */
  zoomLevel?: number;
  history?: TabHistory;
}

export interface FileTabConfig {
  type: "file";
  spaceId: string;
  /** Inside its container, or on its computer. */
  filePath: string;
  /** Content that the opener knows already. */
  text?: string;
  location?: FileLocation;
  driveItemId?: string;
  containerId?: string;
  computerId?: string;
  contentType?: string;
  sandboxPath?: string;
  readOnly?: boolean;
  fileTier?: "text" | "binary" | "huge";
  /** The file has been there, so once it is missing it is gone. Else its text is begun here. */
  wasThere?: boolean;
}

export interface AppTabConfig {
  type: "app";
  spaceId: string;
  /** The app's drive item. */
  appId: string;
  appName: string;
  iconUrl?: string | null;
  mockMode?: string;
  viewMode?: "preview" | "manage";
  contentSection?: "overview" | "access" | "draft" | "release" | "settings";
}

export interface TerminalTabConfig {
  type: "terminal";
  sessionId: string;
  computerId: string;
  computerLabel: string;
  cwd?: string;
  shell?: string;
  /** The session runs on this device. */
  isLocal?: boolean;
  phase?: string;
  openMode?: string;
}

export interface AgentTabConfig {
  type: "agent";
  agentId: string;
}

export interface AppLogsTabConfig {
  type: "app-logs";
  appId: string;
  appName: string;
  logSourceId: string;
  /** The live tail, and not a run that is over. */
  follow: boolean;
  runId?: string;
  startedAt?: number;
  runStatus?: string;
  deployJobId?: string;
}

export interface DesktopTabConfig {
  type: "desktop";
  computerId: string;
  computerLabel: string;
  /** Absent while the session is still to be made. */
  sessionId?: string;
  display?: string;
  url?: string;
  protocol?: string;
  focusTarget?: DesktopFocusTarget;
}

/** A pane has one tab at most of each. */
export type SingletonTabType =
  "vault" | "skills" | "browser-history" | "browser-downloads" | "browser-adblock";

/** What a tab shows, as plain data: all that opens, stores or hands on a tab speaks of it so. */
export type TabConfig =
  | ThreadTabConfig
  | NewTabConfig
  | BrowserTabConfig
  | FileTabConfig
  | AppTabConfig
  | TerminalTabConfig
  | AgentTabConfig
  | AppLogsTabConfig
  | DesktopTabConfig
  | { [Type in SingletonTabType]: { type: Type } }[SingletonTabType];

export type TabType = TabConfig["type"];

export type TabConfigOf<Type extends TabType> = Extract<TabConfig, { type: Type }>;
