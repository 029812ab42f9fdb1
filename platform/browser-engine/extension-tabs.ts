import type { WebContents } from "#platform/desktop/contract.ts";
import type { ChromeTab, RuntimeTabs } from "#platform/extension-runtime/contract.ts";
import type { EngineEvent } from "#shared/types/browser-engine.ts";
import { browserTabIdForChromeTabId, chromeTabIdFor } from "#shared/types/chrome-tab-id.ts";
import type { ChromeEvent, RestingTab } from "#shared/types/extensions.ts";
import { matchGlob, matchPatterns, withoutFragment } from "#shared/url/match-pattern.ts";
import { toPageUrl } from "#shared/url/scheme-url.ts";
import type { ExtensionHooks } from "./contract.ts";
import type { EngineTab } from "./engine-tab.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import type { EngineProfiles } from "./profiles.ts";

/** Which window shows a tab is not for extensions to know. */
const windowId = 1;

export const isIncognito = (partition: string) => partition.startsWith("incognito-");

interface TabQuery extends Record<string, unknown> {
  url?: string | string[];
  title?: string;
}

/** What holds for each tab here. */
const ofAll = {
  windowType: "normal",
  currentWindow: true,
  lastFocusedWindow: true,
  muted: false,
  autoDiscardable: true,
  groupId: -1,
};

/** By these an extension names the one window too. */
const windowIds: unknown[] = [windowId, -2];

/** The tabs of a partition, as its extensions know them. */
export class ExtensionTabs implements RuntimeTabs {
  /** Extensions have heard that the user has gone to it. */
  private lastActiveId = "";

  /** Of which extensions have heard. */
  private readonly known: Set<string>;

  constructor(
    private readonly tabs: EngineTabs,
    private readonly profiles: EngineProfiles,
    private readonly partition: string,
    private readonly hooks: Pick<ExtensionHooks, "activeTabId" | "restingTabs">,
  ) {
    this.known = new Set(this.open.map(({ status }) => status.browserTabId));
  }

  /** What an event of a tab is to extensions. */
  eventsFor(event: EngineEvent): ChromeEvent[] {
    const { browserTabId } = event;
    const tab = this.describe(browserTabId);
    const tabId = chromeTabIdFor(browserTabId);
    const hasRested = this.resting.some((one) => one.browserTabId === browserTabId);
    const created = tab && !hasRested && !this.known.has(browserTabId);
    if (tab) this.known.add(browserTabId);
    const updated = (change: object) => [{ name: "tabs.onUpdated", values: [tabId, change, tab] }];
    const events = (): ChromeEvent[] => {
      switch (event.type) {
        case "navigation_started":
          return updated({ status: "loading" });
        case "navigation_committed":
          return updated({ status: "loading", url: event.payload.url });
        case "navigation_finished":
          return updated({ status: "complete" });
        case "title_changed":
          return updated({ title: event.payload.title });
        case "favicon_changed":
          return event.payload.favicon ? updated({ favIconUrl: event.payload.favicon }) : [];
        case "tab_shown":
        case "tab_focused":
          if (this.lastActiveId === browserTabId) return [];
          this.lastActiveId = browserTabId;
          return [{ name: "tabs.onActivated", values: [{ tabId, windowId }] }];
        case "tab_destroyed": {
          this.known.delete(browserTabId);
          const details = { windowId, isWindowClosing: false };
          return [{ name: "tabs.onRemoved", values: [tabId, details] }];
        }
        default:
          return [];
      }
    };
    return [...(created ? [{ name: "tabs.onCreated", values: [tab] }] : []), ...events()];
  }

  of(page: WebContents): ChromeTab | null {
    return this.all().find((_, index) => this.open[index]?.view?.page === page) ?? null;
  }

  readonly describe = (browserTabId: string) => {
    const number = chromeTabIdFor(browserTabId);
    return this.all().find(({ id }) => id === number);
  };

  pageOf(tabId: number): WebContents | null {
    const tab = this.tabs.find(browserTabIdForChromeTabId(tabId) ?? "");
    return tab && this.has(tab) ? (tab.view?.page ?? null) : null;
  }

  active(): ChromeTab | undefined {
    return this.all().find(({ active }) => active);
  }

  /** The page that the user looks at, or else any. */
  inView(): WebContents | null {
    const active = this.active();
    const page = active && this.pageOf(active.id);
    return page ?? this.open.find(({ view }) => view)?.view?.page ?? null;
  }

  /** Null for a call that is not the engine's. */
  answer(type: string, payload: unknown, caller?: WebContents): Promise<unknown> | null {
    const window = { id: windowId, focused: true, incognito: false, type: "normal" };
    switch (type) {
      case "tabs.query":
        return Promise.resolve(this.query(payload as TabQuery));
      case "tabs.get":
        return this.get((payload as { tabId: number }).tabId);
      case "tabs.getCurrent":
        return Promise.resolve((caller && this.of(caller)) ?? undefined);
      case "windows.getAll":
        return Promise.resolve([{ ...window, tabs: this.all() }]);
      case "windows.get":
      case "windows.getCurrent":
      case "windows.getLastFocused":
      // The tab that an extension shows has brought its window to the front.
      case "windows.update":
        return Promise.resolve({ ...window, tabs: this.all() });
      default:
        return null;
    }
  }

  private get open(): EngineTab[] {
    return this.tabs.all.filter((tab) => this.has(tab));
  }

  private has({ status }: EngineTab): boolean {
    return this.profiles.partitionOf(status.profileId) === this.partition;
  }

  private get resting(): RestingTab[] {
    return this.hooks.restingTabs(this.partition);
  }

  /** The tabs that are open come first, in their order. */
  private all(): ChromeTab[] {
    const activeId = this.hooks.activeTabId(this.partition);
    const open = this.open.map(({ view, favicon, status: { loading, ...tab } }) => ({
      ...tab,
      favicon,
      audible: view?.page.isCurrentlyAudible() ?? false,
      status: loading ? ("loading" as const) : ("complete" as const),
    }));
    const resting = this.resting
      .filter(({ browserTabId }) => !this.tabs.find(browserTabId))
      .map((tab) => ({ ...tab, audible: false, status: "unloaded" as const }));
    return [...open, ...resting].map((tab, index) => {
      const { browserTabId, title, url, favicon, audible, status } = tab;
      const active = browserTabId === activeId;
      return {
        id: chromeTabIdFor(browserTabId),
        index,
        windowId,
        active,
        highlighted: active,
        pinned: false,
        incognito: isIncognito(this.partition),
        audible,
        discarded: status === "unloaded",
        status,
        title,
        url,
        ...(favicon && { favIconUrl: favicon }),
      };
    });
  }

  private async get(tabId: number): Promise<ChromeTab> {
    const tab = this.all().find(({ id }) => id === tabId);
    if (!tab) throw new Error(`No tab with id: ${tabId}.`);
    return tab;
  }

  private query({ url, title, ...wanted }: TabQuery): ChromeTab[] {
    const urls = url === undefined ? null : matchPatterns([url].flat().map(toPageUrl));
    const titles = title === undefined ? null : matchGlob(title);
    const conditions = Object.entries(wanted).filter(([, value]) => value !== undefined);
    return this.all().filter((tab) => {
      const facts: Record<string, unknown> = {
        ...ofAll,
        ...tab,
        ...(windowIds.includes(wanted.windowId) && { windowId: wanted.windowId }),
      };
      return (
        conditions.every(([name, value]) => facts[name] === value) &&
        (!urls || urls.test(withoutFragment(toPageUrl(tab.url)))) &&
        (!titles || titles.test(tab.title))
      );
    });
  }
}
