import { attempt } from "../../../attempt.ts";
import { isRecord } from "../../../json.ts";
import type { TabConfig, TabType } from "../../../types/tab-config.ts";
import { isStaticTabIcon, type TabIcon } from "../../ground/icons/tab-icon.ts";
import { parseStoredTabConfig } from "../tabs/config/tab-config-schemas.ts";

/** A place to go back to. */
export interface RecentItem {
  kind: "site" | "thread" | "tab";
  /** A site's address, a thread's id, or a key for what a tab shows. */
  id: string;
  title: string;
  subtitle: string;
  faviconUrl: string | null;
  timestamp: number;
  visitCount?: number;
  isStreaming?: boolean;
  isUnread?: boolean;
  tabIcon?: TabIcon;
  config?: TabConfig;
  tabType?: TabType;
}

/** One list holds those of all accounts and spaces of the device. */
export interface RecordedItem extends RecentItem {
  userId: string;
  spaceId: string;
}

/** Newest first, each key once. Of equal times the earlier in the list wins. */
export function newestDistinct<Item extends RecentItem>(
  items: readonly Item[],
  keyOf: (item: Item) => string,
  limit: number,
): Item[] {
  const kept = new Map<string, Item>();
  for (const item of items.toSorted((a, b) => b.timestamp - a.timestamp)) {
    const key = keyOf(item);
    if (!kept.has(key)) kept.set(key, item);
    if (kept.size === limit) break;
  }
  return [...kept.values()];
}

export function isRecordedItem(stored: unknown): stored is RecordedItem {
  if (!isRecord(stored)) return false;
  const { kind, id, title, subtitle, userId, spaceId, timestamp, tabIcon, config } = stored;
  return (
    // Earlier versions have recorded web pages too.
    (kind === "thread" || kind === "tab") &&
    [id, title, subtitle, userId, spaceId].every((text) => typeof text === "string") &&
    typeof timestamp === "number" &&
    (tabIcon === undefined || isKnownIcon(tabIcon)) &&
    (config === undefined || Boolean(attempt(() => parseStoredTabConfig(config))))
  );
}

function isKnownIcon(icon: unknown): boolean {
  return isRecord(icon) && (icon.kind !== "static" || isStaticTabIcon(String(icon.icon)));
}
