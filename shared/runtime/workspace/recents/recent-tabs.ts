/*
 * Turns open tabs into recent items and words recorded ones in the current language. Both lean on
 * keyAndLabel, which decides what kinds of tab can be returned to and gives each a key, equal for
 * tabs that show the same thing, and a translated label. Threads bypass it, as their thread id is
 * the key.
 */
import { t } from "@lingui/core/macro";
import type { TabConfig } from "../../../types/tab-config.ts";
import { defaultTabTitle } from "../../conversation/thread/context/tab-context.ts";
import { fileLocationFromTarget, fileLocationKey } from "../../files/places/file-location.ts";
import type { OpenTab } from "../tabs/open-tab.ts";
import { subtitleOfType } from "../tabs/pins/pin-subtitle.ts";
import type { RecentItem } from "./recent-item.ts";

/** Null for a tab that one cannot go back to. Web pages are in the history, which can be cleared. */
export function recentFromTab(tab: OpenTab, timestamp: number): RecentItem | null {
  const { config, displayTitle, tabSubtitle } = tab;
  const common = { faviconUrl: null, timestamp };
  if (config.type === "thread") {
    const title = displayTitle || config.title || t`Untitled thread`;
    const subtitle = tabSubtitle || t`just now`;
    return { ...common, kind: "thread", id: config.threadId, title, subtitle };
  }
  const described = keyAndLabel(config);
  if (!described) return null;
  const [id, label] = described;
  // A name equal to the type says no more than the type itself, so the label is used instead.
  const name = defaultTabTitle(config);
  // The config is a shallow copy, and a file's text is emptied so that the item does not carry its
  // contents.
  return {
    ...common,
    kind: "tab",
    id,
    title: displayTitle || (name === config.type ? label : name),
    subtitle: tabSubtitle || label,
    tabIcon: tab.tabIcon,
    config: config.type === "file" ? { ...config, text: "" } : { ...config },
    tabType: config.type,
  };
}

/** What the program itself named may have been recorded in another language. */
export function inPageLanguage<Item extends RecentItem>(item: Item): Item {
  const { config, kind } = item;
  // The title is kept, as it belongs to the conversation; only the subtitle is replaced.
  if (kind === "thread") return { ...item, subtitle: t`Thread` };
  // File items are labelled by path, which needs no translation.
  if (!config || config.type === "file") return item;
  // Items with an app or agent id, app logs included, keep their recorded title; the others take
  // the current label.
  const hasOwnName = "appId" in config || "agentId" in config;
  const title = hasOwnName ? item.title : (keyAndLabel(config)?.[1] ?? item.title);
  return { ...item, title, subtitle: subtitleOfType(config.type) ?? item.subtitle };
}

export function keyAndLabel(config: TabConfig): [key: string, label: string] | null {
  switch (config.type) {
    case "file": {
      const { spaceId, driveItemId, filePath } = config;
      // A file location gives the key where there is one. Otherwise a drive item is needed, and
      // with neither the file cannot be returned to.
      const location = fileLocationFromTarget(config);
      if (location) return [`file:${fileLocationKey(location)}`, filePath];
      return driveItemId
        ? [`file:drive-item:${spaceId}:${driveItemId}:${filePath}`, filePath]
        : null;
    }
    case "app":
      return [`app:${config.spaceId}:${config.appId}`, t`App`];
    case "app-logs": {
      // Every field that changes what the logs show is in the key, so two runs stay apart. Missing
      // fields leave empty places: app "a1" alone gives "app-logs:a1::::".
      const { type, appId, logSourceId, deployJobId, runId, follow } = config;
      return [[type, appId, logSourceId, deployJobId, runId, follow].join(":"), t`App logs`];
    }
    case "agent":
      return [`agent:${config.agentId}`, t`Agent`];
    case "vault":
      // Here and below the type alone is the key, so each of these pages has one entry.
      return [config.type, t`Vault`];
    case "skills":
      return [config.type, t`Skills`];
    case "browser-history":
      return [config.type, t`History`];
    case "browser-downloads":
      return [config.type, t`Downloads`];
    case "browser-adblock":
      return [config.type, t`Ad blocker`];
    default:
      // Web pages end up here, which keeps them out of the recent tabs.
      return null;
  }
}
