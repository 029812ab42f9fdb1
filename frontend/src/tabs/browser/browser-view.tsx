import type { BrowserListType, OpenTabOf } from "#shared/runtime/workspace/tabs/open-tab.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { BrowserTabView } from "./browser-tab-view.tsx";

/** Whose tab has closed has this file already. A file of its own would make another one of what both need. */
export { LeftSavePrompt } from "./passwords/left-save-prompt.tsx";

const BrowserListView = onDemand(
  async () => (await import("../browser-lists/browser-list-view.tsx")).BrowserListView,
);

/** Every tab of the browser. The start of all clients names this file alone. */
export function BrowserView({ tab }: { tab: OpenTabOf<"browser" | BrowserListType> }) {
  return tab.type === "browser" ? <BrowserTabView tab={tab} /> : <BrowserListView tab={tab} />;
}
