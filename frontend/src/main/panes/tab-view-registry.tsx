/*
 * Chooses the component that shows a tab and puts an error boundary around it. The choice goes by
 * the type of the tab, except for placeholders, which are known by their class. The thread pane is
 * imported with this module; the other views are imported dynamically, when their loader is
 * called.
 */
import type { ComponentType } from "react";
import { PlaceholderTab } from "#shared/runtime/browser/placeholders/tab.ts";
import type { OpenTab, OpenTabOf } from "#shared/runtime/workspace/tabs/open-tab.ts";
import type { TabType } from "#shared/types/tab-config.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { ThreadPane } from "../../thread/pane/thread-pane.tsx";
import { ErrorBoundary } from "../errors/error-boundary.tsx";

/**
 * These components are made once, at the top of the module. Made during a render, each would be a
 * new type to React, and the view would lose its state. The loaders pick a named export, as the
 * modules are not read by their default one.
 */
const PlaceholderTabView = onDemand(
  async () => (await import("../../tabs/placeholder/placeholder-tab-view.tsx")).PlaceholderTabView,
);

const FileViewer = onDemand(async () => (await import("../../files/file-viewer.tsx")).FileViewer);

/**
 * Serves four types of tab in the registry below, so a change to it reaches the lists of the
 * browser as well as its pages.
 */
const BrowserView = onDemand(
  async () => (await import("../../tabs/browser/browser-view.tsx")).BrowserView,
);

const AppTabView = onDemand(
  async () => (await import("../../tabs/app/app-tab-view.tsx")).AppTabView,
);

/**
 * The list in prepare-views.ts imports this module too, as it does those for the browser, the
 * vault and the skills. If one moves, both places must follow.
 */
const TerminalTabView = onDemand(
  async () => (await import("../../tabs/terminal/terminal-tab-view.tsx")).TerminalTabView,
);

const DesktopTabView = onDemand(
  async () => (await import("../../tabs/desktop/desktop-tab-view.tsx")).DesktopTabView,
);

const AppLogsTabView = onDemand(
  async () => (await import("../../tabs/app-logs/app-logs-tab-view.tsx")).AppLogsTabView,
);

const SkillsTabView = onDemand(
  async () => (await import("../../tabs/skills/skills-tab-view.tsx")).SkillsTabView,
);

const AgentTabView = onDemand(
  async () => (await import("../../tabs/agent/agent-tab-view.tsx")).AgentTabView,
);

const VaultTabView = onDemand(
  async () => (await import("../../tabs/vault/vault-tab-view.tsx")).VaultTabView,
);

/**
 * Exported so that it can be called ahead of need. A module is loaded only once, so the registry's
 * own call then finds it there.
 */
export async function loadNewTabView() {
  return (await import("../../tabs/new/new-tab-view.tsx")).NewTabView;
}

/** Which view shows a tab of each type. It gets the tab and nothing else, and stays while the tab does. */
const tabViewRegistry: { [Type in TabType]: ComponentType<{ tab: OpenTabOf<Type> }> } = {
  thread: ThreadPane,
  new: onDemand(loadNewTabView),
  browser: BrowserView,
  file: FileViewer,
  app: AppTabView,
  terminal: TerminalTabView,
  vault: VaultTabView,
  skills: SkillsTabView,
  agent: AgentTabView,
  "app-logs": AppLogsTabView,
  desktop: DesktopTabView,
  "browser-history": BrowserView,
  "browser-downloads": BrowserView,
  "browser-adblock": BrowserView,
};

/** A view that fails takes no other tab along. */
export function TabView({ tab }: { tab: OpenTab }) {
  // Also on a platform that lacks what the real view needs.
  const isPlaceholder = (tab as object) instanceof PlaceholderTab;
  // The registry's type demands a fitting view for each type of tab, but a lookup by a union loses
  // that link. The cast restores it, and holds because the key comes from the same tab.
  const known = tabViewRegistry[tab.type] as ComponentType<{ tab: OpenTab }>;
  // A placeholder has a type of its own kind in the registry too, so its class must win over the
  // lookup.
  const View = isPlaceholder ? PlaceholderTabView : known;
  return (
    <ErrorBoundary>
      <View tab={tab} />
    </ErrorBoundary>
  );
}
