import type { AgentAvatarConfig } from "../../types/avatar.ts";

/** The fixed glyphs of tabs, each with the name of its glyph in lists like the command palette. */
const staticIconNames = {
  globe: "globe",
  file: "file",
  skill: "brain",
  vault: "lock",
  skills: "brain",
  agent: "robot",
  customize: "plug",
  scheduled: "clock",
  logs: "file",
  settings: "gear",
  terminal: "terminal",
  "desktop-session": "desktop",
  history: "clock",
  incognito: "detective",
  downloads: "file",
  adblock: "detective",
  audio: "globe",
  muted: "globe",
} as const;

export type StaticTabIcon = keyof typeof staticIconNames;

/** What stands for a tab; `TabIconView` draws it. */
export type TabIcon =
  | { kind: "spinner" | "brand" }
  | { kind: "favicon"; url: string }
  /** The chat is the large form of the dot, for the tab switcher. */
  | { kind: "thread-dot" | "thread-chat"; isStreaming: boolean; isUnread: boolean }
  | { kind: "app"; appId: string; appName: string; iconUrl: string | null }
  | { kind: "file"; isSkill: boolean; color: "blue"; iconName?: string }
  | {
      kind: "agent";
      name: string;
      avatarUrl: string | null;
      avatarConfig: AgentAvatarConfig | null;
    }
  | { kind: "static"; icon: StaticTabIcon };

/** What the icon depends on in the configuration of a tab. */
export type TabIconConfig =
  | { type: "browser"; url?: string }
  | { type: "app"; appId: string; appName: string; iconUrl?: string | null }
  | { type: "file"; filePath: string }
  | { type: "thread" | "new" }
  | { type: keyof typeof staticIconByTabType };

const staticIconByTabType = {
  vault: "vault",
  skills: "skills",
  agent: "agent",
  "app-logs": "logs",
  terminal: "terminal",
  desktop: "desktop-session",
  "browser-history": "history",
  "browser-downloads": "downloads",
  "browser-adblock": "adblock",
} as const satisfies Record<string, StaticTabIcon>;

export function isStaticTabIcon(icon: string): icon is StaticTabIcon {
  return Object.hasOwn(staticIconNames, icon);
}

export function staticTabIconPaletteName(icon: string): string {
  return isStaticTabIcon(icon) ? staticIconNames[icon] : "lightning";
}

/** The icon of a tab that is not open: a pin, a recent one or one that the palette offers. */
export function tabIconForConfig(config: TabIconConfig): TabIcon {
  switch (config.type) {
    case "thread":
      return { kind: "thread-dot", isStreaming: false, isUnread: false };
    case "new":
      return { kind: "brand" };
    case "browser":
      return config.url ? { kind: "favicon", url: config.url } : { kind: "static", icon: "globe" };
    case "app": {
      const { appId, appName, iconUrl = null } = config;
      return { kind: "app", appId, appName, iconUrl };
    }
    case "file":
      return { kind: "file", isSkill: /(^|\/)SKILL\.md$/.test(config.filePath), color: "blue" };
    default:
      return { kind: "static", icon: staticIconByTabType[config.type] };
  }
}
