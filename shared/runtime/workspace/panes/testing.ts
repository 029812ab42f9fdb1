/*
 * Starts the panes on a runtime made of fakes, and closes them as the test finishes. Two calls
 * with the same `storage` act as a page and the one that loads after it. `startStrip` builds on
 * `startPanes` and opens one desktop tab per letter through the navigation, so its helpers can
 * name a tab by its letter.
 */
import { observable, runInAction } from "mobx";
import { onTestFinished } from "vitest";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";
import type { SyncWatchHandle } from "../../ground/sync/sync-watch-options.ts";
import { type FakeStores, memoryStorage, testRuntime } from "../../testing.ts";

export const workKey = "tabs:user:u:a:work";

export function fileConfig(filePath: string) {
  return { type: "file", spaceId: "a", containerId: "c", filePath } as const satisfies TabConfig;
}

/** The panes of a user in the space "a", with no database and no service behind them. */
export function startPanes(storage: RuntimeStorage = memoryStorage(), fakes: FakeStores = {}) {
  // Observable, so that `goTo` reaches what reacts to the space. The entries of `fakes` are spread
  // last and replace a default as a whole: with a `space` among them, `goTo` changes an object
  // that the runtime does not have.
  const space = observable({ currentSpaceId: "a" as string | null });
  const runtime = testRuntime(
    {
      space,
      session: {
        activeSession: { type: "user", userId: "u", email: "" },
        canAccessApp: true,
        isLoggedInAsUser: true,
        requireAuth: () => true,
      },
      sync: { watch: () => ({ dispose() {} }) as SyncWatchHandle },
      api: { baseUrl: "https://api.test", fetch: async () => new Response("on the drive") },
      ...fakes,
    },
    { storage },
  );
  const { panes } = runtime;
  const { tabs } = panes.work;
  // Threads stay without their content.
  for (const store of panes.tabStores) store.threadContents.load = async () => {};
  // Runs after `load` has been replaced in each store, so that a thread tab that opens from here
  // on finds the stub.
  panes.init();
  onTestFinished(() => panes.close());
  return {
    runtime,
    panes,
    tabs,
    titles: () => tabs.tabs.map(({ title }) => title),
    goTo: (spaceId: string | null) => runInAction(() => (space.currentSpaceId = spaceId)),
  };
}

/** A work area with a tab for each letter, the last one active. */
export function startStrip(letters: string, fakes: FakeStores = {}) {
  const started = startPanes(memoryStorage(), fakes);
  const { panes, tabs } = started;
  for (const letter of letters) {
    const config = { type: "desktop", computerId: letter, computerLabel: letter } as const;
    panes.navigation.openResource({ config });
  }
  return {
    ...started,
    // An unknown letter gives an empty string instead of failing, and a letter that occurs twice
    // gives the first tab.
    id: (letter: string) => tabs.tabs.find(({ title }) => title === letter)?.id ?? "",
    strip: () => tabs.visualTabOrder.map(({ title }) => title).join(""),
    active: () => tabs.activeTab?.title,
  };
}
