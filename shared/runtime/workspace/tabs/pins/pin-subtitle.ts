/*
 * Finds the line shown under a pin's title. What the open tab says of itself comes first, then the
 * path of a file, then a fixed name for the type.
 */
import { t } from "@lingui/core/macro";
import type { TabType } from "../../../../types/tab-config.ts";
import type { OpenTab } from "../open-tab.ts";
import type { PinnedItem } from "./pinned-item.ts";

export function pinnedItemSubtitle(
  store: { findOpenTabForPin(pin: PinnedItem): OpenTab | undefined },
  pin: PinnedItem,
): string | null {
  const { config } = pin;
  const ownSubtitle = store.findOpenTabForPin(pin)?.tabSubtitle;
  // An empty subtitle counts as none.
  if (ownSubtitle) return ownSubtitle;
  return config.type === "file" ? config.filePath : subtitleOfType(config.type);
}

/** Of tabs that all say the same. */
export function subtitleOfType(type: TabType): string | null {
  // Built on each call, so that the texts follow the language in use. Types not listed, such as
  // file, give null.
  const subtitles: Partial<Record<TabType, string>> = {
    agent: t`Agent`,
    app: t`App`,
    browser: t`Browser tab`,
    thread: t`Chat`,
    terminal: t`Terminal`,
    vault: t`Vault`,
    skills: t`Skills`,
    "browser-history": t`Browsing history`,
    "browser-downloads": t`Browser downloads`,
    "browser-adblock": t`Ad blocking activity and allowed sites`,
    "app-logs": t`Logs`,
    desktop: t`Live session`,
  };
  return subtitles[type] ?? null;
}
