/*
 * Builds a snapshot of the panes, recent things and linked files for the agent.
 * captureForCurrentWindow reads the runtime's stores and passes the tabs of each pane to
 * capturePane, which orders, filters and cuts them; the wording of the entries comes from
 * tab-context.ts. Nothing is kept between calls. Lists are cut only after they have been ordered
 * or cleared of duplicates, so the limits apply to what is really told.
 */
import type { ChatFileRef } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { DeviceLocation } from "../../../ground/page/device-location.ts";
import { EmptyModule } from "../../../ground/stores/runtime-module.ts";
import {
  type AgentContextRecent,
  type AgentContextTab,
  closedRecentEntry,
  type DescribedTab,
  isKeptFromAgent,
  paneTabContextEntry,
  recentItemContextEntry,
} from "./tab-context.ts";

/** The limits keep a message small, however much is open. */
export const AGENT_CONTEXT_MAX_TABS = 10;
export const AGENT_CONTEXT_MAX_RECENT = 8;
export const AGENT_CONTEXT_MAX_LINKED = 8;

export interface DescribedTabs {
  tabs: readonly DescribedTab[];
  activeTabId: string | null;
  /** The tab that was selected last comes last. */
  selectionHistory: readonly string[];
}

export interface AgentContextPane {
  paneId: string;
  isActive: boolean;
  /**
   * Null also when the active tab is one that is kept from the agent.
   */
  activeTabId: string | null;
  tabs: (AgentContextTab & { isActive: boolean })[];
}

export interface AgentContextLinkedResource {
  type?: string;
  label?: string;
  containerDriveItemId?: string;
  path: string;
}

export interface AgentContextSnapshot {
  capturedAt: number;
  timezone: string;
  location?: DeviceLocation;
  windowSessionId: null;
  senderComputerId: string | null;
  spaceId: string | null;
  activePaneId: string | null;
  panes: AgentContextPane[];
  recent: AgentContextRecent[];
  linkedResources: AgentContextLinkedResource[];
}

/** Tells what the user has in front of them, so that the agent knows what "this page" means. */
export class AgentContextCapture extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /** Plain data, which shares nothing with the stores. */
  captureForCurrentWindow({
    linkedFiles = [],
  }: {
    linkedFiles?: readonly ChatFileRef[];
  } = {}): AgentContextSnapshot {
    const { computer, location, panes, space } = this.runtime;
    const snapshot: AgentContextSnapshot = {
      capturedAt: Date.now(),
      timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      location: location.reading ?? undefined,
      windowSessionId: null,
      senderComputerId: computer.deviceComputerId ?? null,
      spaceId: space.currentSpaceId ?? null,
      activePaneId: panes.activePaneId ?? null,
      panes: panes.all.map((pane) => this.capturePane(pane.id, pane.tabs)),
      recent: this.captureRecent(),
      linkedResources: this.captureLinkedResources(linkedFiles),
    };
    // The round trip through JSON drops keys whose value is undefined, such as a location without
    // a reading, while null values stay.
    return JSON.parse(JSON.stringify(snapshot));
  }

  capturePane(paneId: string, store: DescribedTabs): AgentContextPane {
    // Filtering comes before the cut, so tabs that are left out take up none of the ten places.
    // The active tab, if it is told of, comes first and so survives the cut.
    const known = tabsInSelectionOrder(store).filter((tab) => !isKeptFromAgent(tab));
    const activeTabId = known.find(({ id }) => id === store.activeTabId)?.id ?? null;
    const tabs = known
      .slice(0, AGENT_CONTEXT_MAX_TABS)
      .map((tab) => ({ ...paneTabContextEntry(tab), isActive: tab.id === activeTabId }));
    return { paneId, isActive: this.runtime.panes.activePaneId === paneId, activeTabId, tabs };
  }

  captureRecent(): AgentContextRecent[] {
    const { recentlyClosed, recents } = this.runtime;
    // map gives a new array, so the push below leaves the store's entries alone. Closed entries
    // come first: with five of them, at most three recent items still fit.
    const entries = recentlyClosed.entries.map(closedRecentEntry);
    for (const entry of recents.items.map(recentItemContextEntry)) {
      if (!entries.some((known) => sameRecentEntry(known, entry))) entries.push(entry);
    }
    return entries.slice(0, AGENT_CONTEXT_MAX_RECENT);
  }

  /**
   * The first file with a given container and path wins, along with its label. In the key a
   * missing container counts the same as an empty one.
   */
  captureLinkedResources(files: readonly ChatFileRef[]): AgentContextLinkedResource[] {
    const resources = new Map<string, AgentContextLinkedResource>();
    for (const { fileType: type, fileName: label, containerId, path } of files) {
      const key = `${containerId ?? ""}:${path}`;
      if (resources.has(key)) continue;
      resources.set(key, { type, label, containerDriveItemId: containerId, path });
    }
    return [...resources.values()].slice(0, AGENT_CONTEXT_MAX_LINKED);
  }
}

/** The active tab, then those that were selected, the latest first, then the others. */
export function tabsInSelectionOrder(store: DescribedTabs): DescribedTab[] {
  const tabs = new Map<string | null, DescribedTab>(store.tabs.map((tab) => [tab.id, tab]));
  // A Set keeps an id where it first appears, so an active "l" with the history k, c, k, l gives
  // l, k, c. toReversed makes a copy, which leaves the store's history in its order.
  const ids = new Set([store.activeTabId, ...store.selectionHistory.toReversed(), ...tabs.keys()]);
  // Ids without a tab fall out here, such as a null active id or a closed tab that is still in the
  // history.
  return [...ids].flatMap((id) => tabs.get(id) ?? []);
}

/**
 * Times are not compared, so a thing listed twice stays as its first entry. Two undefined ids
 * count as equal, which leaves pages to be told apart by their titles.
 */
export function sameRecentEntry(a: AgentContextRecent, b: AgentContextRecent): boolean {
  return (["kind", "threadId", "tabId", "title"] as const).every((key) => a[key] === b[key]);
}
