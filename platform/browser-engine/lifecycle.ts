import type { DesktopHost } from "#platform/desktop/contract.ts";
import type { BrowserEngineHooks, Lifecycle, OperationContext } from "./contract.ts";
import { EngineTab } from "./engine-tab.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import type { EngineExtensions } from "./extensions.ts";
import type { EngineFiles } from "./files.ts";
import { answer, failureOf } from "./operations.ts";
import type { EngineProfiles } from "./profiles.ts";

export function createLifecycle(
  host: DesktopHost,
  hooks: BrowserEngineHooks,
  tabs: EngineTabs,
  profiles: EngineProfiles,
  files: EngineFiles,
  extensions: EngineExtensions,
): Lifecycle {
  const atOnce = (context: OperationContext, work: (tab: EngineTab) => void) => {
    try {
      work(tabs.named(context));
      return { ok: true, value: undefined } as const;
    } catch (error) {
      return failureOf(error);
    }
  };

  return {
    createTab: (created) =>
      answer({}, () => {
        const { partitionOrStoreId: partition } = profiles.find(created.profileId);
        const mayLead = (fromUrl: string, url: string) =>
          extensions.mayLead(partition, fromUrl, url);
        const findOpener = () => tabs.openerOf(created.browserTabId);
        const tab = new EngineTab(host, hooks, files, created, partition, mayLead, findOpener);
        tabs.add(tab);
        try {
          tab.open();
        } catch (error) {
          tabs.remove(tab);
          tab.close();
          throw error;
        }
        return { ...tab.status };
      }),
    listTabs: (sessionId) =>
      answer({}, () => {
        const statuses = tabs.all.map(({ status }) => ({ ...status }));
        return statuses.filter((status) => !sessionId || status.sessionId === sessionId);
      }),
    showTab: (context) =>
      tabs.onPage(context, (_page, tab) => {
        hooks.showView(tab.status.browserTabId);
        tab.events.tell("tab_shown", undefined);
      }),
    hideTab: (context) => tabs.run(context, (tab) => hooks.hideView(tab.status.browserTabId)),
    focusTab: (context) =>
      tabs.onPage(context, (_page, tab) => hooks.focusView(tab.status.browserTabId)),
    keepSession: (context) => tabs.run(context, (tab) => tab.keepSession()),
    discardTab: (context) =>
      tabs.run(context, async (tab) => {
        await tab.keepSession();
        tab.discard();
      }),
    destroyTab: (context) => tabs.run(context, (tab) => tabs.end(tab)),
    destroyTabSync: (context) => atOnce(context, (tab) => tabs.end(tab)),
  };
}
