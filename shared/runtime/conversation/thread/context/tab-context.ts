/*
 * Turns tabs, closed tabs and windows, and recent items into short entries for the agent. A tab's
 * configuration goes through unlimitedTabContextEntry, which picks fields by type, and then
 * through limitContextFields, which trims and shortens the texts. Closed tabs and windows take
 * their titles from that same path, and they and the recent items end in recentContextEntry. The
 * functions share no state and build new objects instead of changing what they are given.
 */
import type { RecentItem } from "../../../workspace/recents/recent-item.ts";
import type { ClosedEntry } from "../../../workspace/windows/recently-closed-store.ts";

/** What is read here of a tab's configuration. */
export interface DescribedTabConfig {
  type: string;
  title?: string | null;
  appName?: string | null;
  appId?: string | null;
  filePath?: string | null;
  containerId?: string | null;
  url?: string | null;
  browserTabId?: string | null;
  incognito?: boolean;
  sessionId?: string | null;
  computerId?: string | null;
  computerLabel?: string | null;
  cwd?: string | null;
  threadId?: string | null;
}

export interface DescribedTab {
  id: string;
  config: DescribedTabConfig;
  displayTitle?: string | null;
  tabSubtitle?: string | null;
  tabStatus?: { kind: "dirty" | "error" } | null;
  /**
   * If present, it replaces the entry built from the configuration, and tabStatus is then not
   * looked at. The length limits still apply.
   */
  toAgentContextTab?(): AgentContextTab;
}

/** How the agent is told of a tab. */
export interface AgentContextTab {
  id: string;
  type: string;
  title: string;
  subtitle?: string | null;
  containerDriveItemId?: string | null;
  path?: string | null;
  url?: string | null;
  browserTabId?: string | null;
  sessionId?: string | null;
  computerId?: string | null;
  cwd?: string | null;
  threadId?: string | null;
  appId?: string | null;
  lastCommand?: string | null;
  status?: string | null;
}

export interface AgentContextRecent {
  kind: "closed-tab" | "closed-window" | "thread" | "page";
  title: string;
  type?: string;
  tabId?: string;
  closedAt?: number;
  threadId?: string;
  lastSeenAt?: number;
}

/**
 * The maximum includes the three dots: with 160, a text of 161 characters becomes 157 and the
 * dots. Blank texts and values that aren't strings give undefined, so that callers can fall back
 * with ??.
 */
export function limitContextText(value: unknown, maximum = 160): string | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  return text.length > maximum ? `${text.slice(0, maximum - 3)}...` : text || undefined;
}

/**
 * A blank title becomes the tab's type, so an entry still has a name. Ids pass through uncut,
 * since a shortened id would no longer match.
 */
export function limitContextFields(tab: AgentContextTab): AgentContextTab {
  return {
    ...tab,
    title: limitContextText(tab.title) ?? tab.type,
    subtitle: limitContextText(tab.subtitle),
    path: limitContextText(tab.path, 240),
    url: limitContextText(tab.url, 240),
    cwd: limitContextText(tab.cwd, 240),
    lastCommand: limitContextText(tab.lastCommand, 120),
    status: limitContextText(tab.status, 80),
  };
}

export function defaultTabTitle(config: DescribedTabConfig): string {
  const { title, appName, filePath, url, threadId, type } = config;
  const name = [title, appName].find((text) => text?.trim());
  if (name) return name;
  // "docs/guide.md" gives "guide.md". After a trailing slash nothing is left, so "docs/" is used
  // whole.
  if (filePath) return filePath.slice(filePath.lastIndexOf("/") + 1) || filePath;
  return url ?? (threadId ? `Thread ${threadId}` : type);
}

/** What is open in such a tab is the user's alone. */
export function isKeptFromAgent({ config }: Pick<DescribedTab, "config">): boolean {
  return config.type === "browser" && config.incognito === true;
}

export function tabContextEntry(...tab: Parameters<typeof unlimitedTabContextEntry>) {
  return limitContextFields(unlimitedTabContextEntry(...tab));
}

export function unlimitedTabContextEntry(
  id: string,
  config: DescribedTabConfig,
  overrides: { title?: string | null; subtitle?: string | null } = {},
): AgentContextTab {
  const fields = fieldsOfType(config);
  // ?? passes over null and undefined but not over blank texts. A blank thread title therefore
  // gets through here, and becomes "thread" only in limitContextFields.
  const title = overrides.title ?? fields.title ?? defaultTabTitle(config);
  // title stands after the spread fields so that an override beats the title they may carry.
  return { id, type: config.type, ...fields, title, subtitle: overrides.subtitle };
}

function fieldsOfType(config: DescribedTabConfig): Partial<AgentContextTab> {
  const { title, url, sessionId, computerId, computerLabel } = config;
  switch (config.type) {
    case "file":
      // Without a title here, defaultTabTitle is asked: it takes the tab's own title if that isn't
      // blank, and otherwise comes down to the file name.
      return { containerDriveItemId: config.containerId, path: config.filePath };
    case "browser":
      return { title: title ?? url ?? "Browser", url, browserTabId: config.browserTabId };
    case "terminal":
      return { title: computerLabel ?? "Terminal", sessionId, computerId, cwd: config.cwd };
    case "desktop":
      return { title: computerLabel ?? "Desktop", sessionId, computerId };
    case "thread":
      return { title: title ?? "Thread", threadId: config.threadId };
    case "app":
      return { title: config.appName ?? undefined, appId: config.appId };
    default:
      return {};
  }
}

const unsaved = "has changes that are not saved yet, so you can't read them";

export function paneTabContextEntry(tab: DescribedTab): AgentContextTab {
  if (tab.toAgentContextTab) return limitContextFields(tab.toAgentContextTab());
  const texts = { title: tab.displayTitle, subtitle: tab.tabSubtitle };
  const entry = tabContextEntry(tab.id, tab.config, texts);
  // The status is added after the limits have run, so this text is not shortened. Other kinds of
  // status are not passed on.
  return tab.tabStatus?.kind === "dirty" ? { ...entry, status: unsaved } : entry;
}

export function recentContextEntry(entry: AgentContextRecent): AgentContextRecent {
  // With its prefix of 12 characters, a window's title can reach 172 although the tab's title was
  // already held to 160, so it is limited once more here.
  return { ...entry, title: limitContextText(entry.title) ?? "Recent item" };
}

/** Its texts are for the agent, and so are not translated. */
export function closedRecentEntry(entry: ClosedEntry): AgentContextRecent {
  const { sessionId: tabId, closedAt } = entry;
  if (entry.kind === "tab") {
    const { title, type } = tabContextEntry(tabId, entry.tabConfig);
    return recentContextEntry({ kind: "closed-tab", title, type, tabId, closedAt });
  }
  const { tabs } = entry.windowSnapshot.paneState.work;
  // The first tab that isn't new names the window. If all are new the first one does, and a window
  // without tabs leaves config undefined.
  const config = tabs.find(({ type }) => type !== "new") ?? tabs[0];
  const title = config ? `Window with ${tabContextEntry(tabId, config).title}` : "Closed window";
  return recentContextEntry({ kind: "closed-window", title, type: config?.type, tabId, closedAt });
}

/**
 * Anything but a thread counts as a page, and only a thread passes on its id. A tab gives its
 * tabType as the type, where other items give their kind.
 */
export function recentItemContextEntry(item: RecentItem): AgentContextRecent {
  const isThread = item.kind === "thread";
  return recentContextEntry({
    kind: isThread ? "thread" : "page",
    title: item.title,
    type: item.kind === "tab" ? item.tabType : item.kind,
    threadId: isThread ? item.id : undefined,
    lastSeenAt: item.timestamp,
  });
}
