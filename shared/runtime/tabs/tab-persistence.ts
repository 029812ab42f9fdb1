/*
 * Carries a pane's tabs across restarts through one JSON text in storage. Restoring comes before
 * the reaction starts, so opening the stored tabs does not itself cause a write. Afterwards a
 * write follows only when the serialized text differs.
 */
import { reaction } from "mobx";
import { attempt } from "../../attempt.ts";
import { isRecord, textOf } from "../../json.ts";
import type { Disposer } from "../disposers.ts";
import { readJson } from "../storage/read-json.ts";
import type { RuntimeStorage } from "../storage/runtime-storage.ts";
import { threadTabConfig } from "../thread/tab/thread-tab.ts";
import type { TabsStore } from "./tabs-store.ts";

/** Opens the tabs that are stored under a key, and from then on stores each change. */
export function persistTabs(store: TabsStore, storage: RuntimeStorage, key: string): Disposer {
  restoreTabs(store, readJson(storage, key) ?? {});
  return reaction(
    () =>
      JSON.stringify({
        tabs: store.tabs.map((tab) => tab.config),
        tabIds: store.tabs.map((tab) => tab.id),
        activeTabId: store.activeTabId,
      }),
    (text) => attempt(() => storage.set(key, text)),
  );
}

/** An entry that cannot be read costs no other. */
function restoreTabs(store: TabsStore, { tabs, tabIds, activeTabId }: Record<string, unknown>) {
  if (!Array.isArray(tabs) || !Array.isArray(tabIds)) return;
  for (const [index, config] of tabs.entries()) {
    if (!isRecord(config) || config.type !== "thread") continue;
    // Ids pair with configs by their place in the stored list, so skipped entries must still count
    // in `index`. Without an id, `addTab` makes one.
    const [id, threadId, title] = [tabIds[index], config.threadId, config.title].map(textOf);
    if (threadId) store.addTab(threadTabConfig(threadId, title), id);
  }
  // Falls back to the first tab if the stored active one was not restored.
  const active = store.tabs.find(({ id }) => id === activeTabId) ?? store.tabs[0];
  if (active) store.setActiveTab(active.id);
}
