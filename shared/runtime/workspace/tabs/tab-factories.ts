/*
 * Makes the object behind an open tab from its id and configuration. createTab finds the factory
 * for config.type and calls it with the runtime; some factories construct a class directly, while
 * others leave the work to the browser, terminal or live session service. The module also passes
 * on the app picker, the row watches and the functions that create threads.
 */
import type { TabConfig, TabConfigOf, TabType } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { AppTab } from "../../apps/app-tab/app-tab.ts";
import { AppLogsTab } from "../../apps/app-tab/logs/app-logs-tab.ts";
import { SkillsTab } from "../../apps/customize/skills-tab.ts";
import { VaultTab } from "../../control/vault/vault-tab.ts";
import { AgentTab } from "../../conversation/agents/agent-tab.ts";
import { ThreadTab } from "../../conversation/thread/tab/thread-tab.ts";
import { FileTab } from "../../files/open-file/tab/file-tab.ts";
import { NewTabStore } from "../new-tab/new-tab-store.ts";
import type { BrowserListType, OpenTab, OpenTabOf } from "./open-tab.ts";

export { showAppPicker } from "../panes/navigation/app-picker.ts";
export { TabRowWatches } from "./tab-row-watches.ts";
export { createThread, createThreadFromInput, createThreadInList } from "./thread-creation.ts";

/**
 * Ties the configuration of a type to the tab that comes of it. As the table below is mapped over
 * TabType, a new type without a factory does not compile.
 */
type Factory<Type extends TabType> = (
  id: string,
  config: TabConfigOf<Type>,
  runtime: AppRuntime,
) => OpenTabOf<Type>;

const browserTab = <Type extends "browser" | BrowserListType>(
  id: string,
  config: TabConfigOf<Type>,
  runtime: AppRuntime,
) => runtime.browser.createTab(id, config) as OpenTabOf<Type>;

/** Which class stands behind each type of tab. A new tab starts nothing: its list wakes it. */
const tabContentFactories: { [Type in TabType]: Factory<Type> } = {
  thread: (id, config, runtime) => new ThreadTab(id, config, runtime),
  new: (id, config, runtime) => new NewTabStore(id, config, runtime),
  browser: browserTab,
  file: (id, config, runtime) => new FileTab(id, config, runtime),
  app: (id, config, runtime) => new AppTab(id, config, runtime),
  terminal: (id, config, runtime) => runtime.terminal.createTab(id, config),
  vault: (id, _config, runtime) => new VaultTab(id, runtime),
  skills: (id, _config, runtime) => new SkillsTab(id, runtime),
  agent: (id, config, runtime) => new AgentTab(id, config, runtime),
  "app-logs": (id, config, runtime) => new AppLogsTab(id, config, runtime),
  desktop: (id, config, runtime) => runtime.liveSession.createTab(id, config),
  "browser-history": browserTab,
  "browser-downloads": browserTab,
  "browser-adblock": browserTab,
};

export function createTab(id: string, config: TabConfig, runtime: AppRuntime): OpenTab {
  // Only the table's own keys count, so a type such as "toString" throws here and does not find a
  // method of Object.prototype.
  if (!Object.hasOwn(tabContentFactories, config.type)) {
    throw new Error(`No tab handler for type: ${config.type}`);
  }
  // Indexing with a union of types gives a union of functions, which the compiler will not call
  // with an unnarrowed config; hence the cast.
  return (tabContentFactories[config.type] as Factory<TabType>)(id, config, runtime);
}
