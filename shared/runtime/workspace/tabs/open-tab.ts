import type { SingletonTabType, TabConfigOf, TabType } from "../../../types/tab-config.ts";
import type { AppTab } from "../../apps/app-tab/app-tab.ts";
import type { AppLogsTab } from "../../apps/app-tab/logs/app-logs-tab.ts";
import type { SkillsTab } from "../../apps/customize/skills-tab.ts";
import type { BrowserTab } from "../../browser/tab/browser-tab.ts";
import type { DesktopTab } from "../../computers/live-session/desktop-tab.ts";
import type { TerminalTab } from "../../computers/terminal/terminal-tab.ts";
import type { VaultTab } from "../../control/vault/vault-tab.ts";
import type { AgentTab } from "../../conversation/agents/agent-tab.ts";
import type { ThreadTab } from "../../conversation/thread/tab/thread-tab.ts";
import type { FileTab } from "../../files/open-file/tab/file-tab.ts";
import type { TabIcon } from "../../ground/icons/tab-icon.ts";
import type { NewTabStore } from "../new-tab/new-tab-store.ts";

/** What a tab asks before it closes, while something would be lost with it. */
export interface TabCloseConfirm {
  title: string;
  subtitle?: string;
  options: {
    id: string;
    label: string;
    kind: "cancel" | "default" | "destructive";
    hotkey?: string;
    run(): void;
  }[];
}

/** What a tab may have its chip in the strip show. */
export interface TabMarks {
  /** A count, shown above 0. */
  readonly tabBadge?: number;
  readonly tabStatus?: { kind: "dirty" | "error" } | null;
}

/** What every tab is to its list. */
export interface TabBase<Type extends TabType> extends TabMarks {
  readonly type: Type;
  readonly id: string;
  /** Observable, so that what is stored follows every change. */
  readonly config: TabConfigOf<Type>;
  readonly title: string;
  readonly displayTitle: string;
  readonly tabSubtitle?: string;
  readonly tabIcon: TabIcon;
  dispose?(): void;
  /** Whether the tab stays open for now though its row is gone. Observable. */
  shouldExist?(): boolean;
}

export interface AsksBeforeClosing {
  readonly pendingClose: boolean;
  setPendingClose(isPending: boolean): void;
  getCloseConfirm(): TabCloseConfirm | null;
}

/** The tabs that list what the browser remembers. */
export type BrowserListType = Exclude<SingletonTabType, "skills" | "vault">;

export type OpenTab =
  | ThreadTab
  | NewTabStore
  | FileTab
  | BrowserTab
  | AppTab
  | AppLogsTab
  | TerminalTab
  | DesktopTab
  | SkillsTab
  | VaultTab
  | AgentTab
  | { [Type in BrowserListType]: TabBase<Type> }[BrowserListType];

export type OpenTabOf<Type extends TabType> = Extract<OpenTab, { type: Type }>;
