import { observable, runInAction, when } from "mobx";
import type { TabConfigOf, TabType } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { OpenTab } from "./open-tab.ts";

type TabCode = typeof import("./tab-factories.ts");

/**
 * The classes behind the tabs. Only who is signed in has any, so a first visit goes without their code, and the
 * panes restore nothing before it is there.
 */
const code = observable.box<TabCode | null>(null, { deep: false });

export function canCreateTabs(): boolean {
  return code.get() !== null;
}

/** May be called again after a failure. */
export async function loadTabCode(): Promise<void> {
  if (canCreateTabs()) return;
  const loaded = await fetchCode(() => import("./tab-factories.ts"));
  runInAction(() => code.set(loaded));
}

/** Runs once the code is there, unless the returned function is called before. */
export function whenTabsCanOpen(run: (code: TabCode) => void): Disposer {
  return when(canCreateTabs, () => run(tabCode()));
}

/** For what only somebody with tabs can do. */
export function tabCode(): TabCode {
  const loaded = code.get();
  if (!loaded) throw new Error("No tab can open before the first session.");
  return loaded;
}

export function createTab<Type extends TabType>(
  id: string,
  config: TabConfigOf<Type>,
  runtime: AppRuntime,
): OpenTab {
  return tabCode().createTab(id, config, runtime);
}
