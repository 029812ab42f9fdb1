import type { AgentAvatarConfig } from "../../../types/avatar.ts";

/** The fixed glyphs of tabs. */
export const staticTabIcons = [
  "globe",
  "file",
  "skill",
  "vault",
  "skills",
  "agent",
  "customize",
  "scheduled",
  "logs",
  "settings",
  "terminal",
  "desktop-session",
  "history",
  "incognito",
  "downloads",
  "adblock",
  "audio",
  "muted",
] as const;

export type StaticTabIcon = (typeof staticTabIcons)[number];

/** What stands for a tab; `TabIconView` draws it. */
export type TabIcon =
  | { kind: "spinner" | "brand" }
  /** The address of its own icon is told by a page that is open, or was. */
  | { kind: "favicon"; url: string; faviconUrl?: string }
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
  | { type: "browser"; url?: string; favicon?: string; incognito?: boolean }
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
  return staticTabIcons.some((known) => known === icon);
}

/** The icon of a tab that is not open: a pin, a recent one or one that the palette offers. */
export function tabIconForConfig(config: TabIconConfig): TabIcon {
  switch (config.type) {
    case "thread":
      return { kind: "thread-dot", isStreaming: false, isUnread: false };
    case "new":
      return { kind: "brand" };
    case "browser":
      // Its own icon would be fetched, and kept, as that of any other page.
      if (config.incognito) return { kind: "static", icon: "incognito" };
      return config.url
        ? { kind: "favicon", url: config.url, faviconUrl: config.favicon }
        : { kind: "static", icon: "globe" };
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
