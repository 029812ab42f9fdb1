import type { ComponentType } from "react";
import type { OpenTab, OpenTabOf } from "#shared/runtime/tabs/open-tab.ts";
import type { TabType } from "#shared/types/tab-config.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { ThreadPane } from "../../thread/pane/thread-pane.tsx";
import { ErrorBoundary } from "../errors/error-boundary.tsx";

const PlaceholderTabView = onDemand(
  async () => (await import("../../tabs/placeholder/placeholder-tab-view.tsx")).PlaceholderTabView,
);

const FileViewer = onDemand(async () => (await import("../../files/file-viewer.tsx")).FileViewer);

export async function loadNewTabView() {
  return (await import("../../tabs/new/new-tab-view.tsx")).NewTabView;
}

/** Which view shows a tab of each type. It gets the tab and nothing else, and stays while the tab does. */
const tabViewRegistry: { [Type in TabType]: ComponentType<{ tab: OpenTabOf<Type> }> } = {
  thread: ThreadPane,
  new: onDemand(loadNewTabView),
  browser: PlaceholderTabView,
  file: FileViewer,
  app: PlaceholderTabView,
  terminal: PlaceholderTabView,
  vault: PlaceholderTabView,
  skills: PlaceholderTabView,
  agent: PlaceholderTabView,
  "app-logs": PlaceholderTabView,
  desktop: PlaceholderTabView,
  "browser-history": PlaceholderTabView,
  "browser-downloads": PlaceholderTabView,
  "browser-adblock": PlaceholderTabView,
};

/** A view that fails takes no other tab along. */
export function TabView({ tab }: { tab: OpenTab }) {
  const View = tabViewRegistry[tab.type] as ComponentType<{ tab: OpenTab }>;
  return (
    <ErrorBoundary>
      <View tab={tab} />
    </ErrorBoundary>
  );
}
