import { textOf } from "../../../../json.ts";
import type { BrowserTabConfig, TabConfig } from "../../../../types/tab-config.ts";
import type { WindowSnapshot } from "../../../../types/windows.ts";
import type { ClosedEntry } from "../../../workspace/windows/recently-closed-store.ts";
import type { ChromeApiContext, ChromeCalls } from "./chrome-call.ts";
import { mayComeForward } from "./tab-calls.ts";

const mostResults = 25;

/** What was closed lately, as far as it showed web pages. */
export const sessionCalls: ChromeCalls = {
  "sessions.getRecentlyClosed": ({ maxResults = mostResults }, context) => {
    const count = Math.min(Math.max(Number(maxResults), 0), mostResults);
    return closedEntries(context)
      .toSorted((a, b) => b.closedAt - a.closedAt)
      .flatMap((entry) => toChromeSession(entry) ?? [])
      .slice(0, count);
  },

  /** Tabs of other devices are not told. */
  "sessions.getDevices": () => [],

  "sessions.restore": async ({ sessionId }, context) => {
    const entries = closedEntries(context);
    const wanted = textOf(sessionId) ?? entries.find((entry) => toChromeSession(entry))?.sessionId;
    if (!entries.some((entry) => entry.sessionId === wanted)) return null;
    // What comes back is shown at once.
    if (!mayComeForward(context)) {
      throw new Error("This function must be called during a user gesture");
    }
    const entry = await context.runtime.recentlyClosed.restoreBySessionId(wanted ?? "");
    return entry && toChromeSession(entry, true);
  },
};

/** A window may have shown another space. */
export function closedEntries({ runtime }: Pick<ChromeApiContext, "runtime">): ClosedEntry[] {
  const { recentlyClosed, space } = runtime;
  return recentlyClosed.entries.filter(
    (entry) => entry.kind === "tab" || entry.windowSnapshot.spaceId === space.currentSpaceId,
  );
}

/** Null for what showed no web page. */
function toChromeSession(entry: ClosedEntry, isRestored = false) {
  const { sessionId } = entry;
  const lastModified = Math.floor(entry.closedAt / 1000);
  if (entry.kind === "tab") {
    if (!isKnownPage(entry.tabConfig)) return null;
    const tab = toChromeSessionTab(entry.tabConfig, sessionId, entry.index, isRestored);
    return { lastModified, tab };
  }
  if (isRestored) return { lastModified, window: { sessionId } };
  const tabs = windowSnapshotBrowserTabs(entry.windowSnapshot).map((config, index) =>
    toChromeSessionTab(config, `${sessionId}:${index}`, index),
  );
  const looks = { alwaysOnTop: false, focused: false, state: "normal", type: "normal" };
  return { lastModified, window: { sessionId, tabs, incognito: false, ...looks } };
}

function windowSnapshotBrowserTabs({ paneState }: WindowSnapshot): BrowserTabConfig[] {
  return paneState.work.tabs.filter(isKnownPage);
}

/** Extensions know of no incognito tab. */
function isKnownPage(config: TabConfig): config is BrowserTabConfig {
  return config.type === "browser" && !config.incognito;
}

function toChromeSessionTab(
  { url = "", title, favicon }: BrowserTabConfig,
  sessionId: string,
  index: number,
  active = false,
) {
  return {
    sessionId,
    index,
    windowId: 1,
    url,
    title: title || url,
    ...(favicon && { favIconUrl: favicon }),
    active,
    highlighted: active,
    selected: active,
    incognito: false,
    pinned: false,
  };
}
