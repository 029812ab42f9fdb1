/*
 * Describes an open tab as a Mention. Ids and address come from the tab's own toAgentContextTab,
 * or from its configuration when that method is missing or returns nothing. The icon, and for a
 * browser tab the label, are then worked out from the tab and this context.
 */
import { t } from "@lingui/core/macro";
import type { Mention } from "../../../types/mention.ts";
import { linkHostname } from "../../../url/web-address.ts";
import {
  type AgentContextTab,
  type DescribedTab,
  unlimitedTabContextEntry,
} from "../../conversation/thread/context/tab-context.ts";
import type { OpenTab } from "./open-tab.ts";

/** An open tab as the palette and the "@" menu offer it. */
export function tabPaletteCandidate(tab: OpenTab): Mention {
  const { displayTitle: title, tabSubtitle: subtitle } = tab;
  const context =
    (tab as DescribedTab).toAgentContextTab?.() ??
    unlimitedTabContextEntry(tab.id, tab.config, { title, subtitle });
  const icon = tabPaletteIcon(tab, context);
  return {
    id: `tab:${tab.id}`,
    type: "tab",
    tabId: tab.id,
    tabType: tab.type,
    showTabMarker: true,
    label: tab.type === "browser" ? siteLabel(title, tab.url ?? context.url) : title,
    subtitle,
    browserTabId: context.browserTabId,
    url: context.url,
    appId: context.appId,
    threadId: context.threadId,
    containerId: context.containerDriveItemId,
    path: context.path,
    sessionId: context.sessionId,
    computerId: context.computerId,
    ...icon,
  };
}

export function tabPaletteIcon(tab: OpenTab, context: AgentContextTab): Partial<Mention> {
  // A brand icon is settled before the type is looked at, so it wins for every type of tab.
  if (tab.tabIcon.kind === "brand") return { iconName: "brand" };
  switch (tab.type) {
    case "browser": {
      // An icon that is drawn stays on the device.
      if (tab.config.incognito) return { iconName: "globe" };
      const pageUrl = tab.url ?? context.url;
      return { iconName: "globe", pageUrl, faviconUrl: tab.config.favicon };
    }
    case "app":
      return { iconName: "package", itemType: "app", appId: context.appId };
    case "terminal":
      return { iconName: "terminal" };
    case "file":
      return { iconName: "file", itemType: "file" };
    default:
      return { iconName: "browser" };
  }
}

/** A page's title, unless that only repeats its address. */
export function siteLabel(title: string | null | undefined, url?: string | null): string {
  const name = title?.trim();
  if (name && name !== "Browser" && name !== url && !/^https?:\/\//.test(name)) return name;
  return linkHostname(url ?? "") || t`Browser tab`;
}
