import { textOf } from "../../../../json.ts";
import { labelText } from "../../../../tools/label-text.ts";
import type { JsonRecord } from "../../../../types/chat.ts";
import type { ClientToolResult } from "../../../../types/realtime.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { type ClientToolHandler, jsonToolResult, toolError } from "../client-tool.ts";
import { openTab, showForAgent } from "./open-tab.ts";
import { captureTab } from "./tab-screenshot.ts";

const idRequired = "Error: tabId or appId is required";
const screenshotIdRequired =
  "Error: tabId is required. Copy the Tovane tab id (`tab-...`) from open tabs / window context. Do not use desktop.screen_capture to see a Tovane tab.";

/** The agent's hands on the tabs of this page. */
export const runTabTool: ClientToolHandler = async ({ input }, runtime) => {
  const { panes } = runtime;
  const ids = tabIdsOf(input, runtime);
  const [id] = ids;
  const noTab = (text: string) =>
    toolError(input.appId ? `No tabs found for appId ${labelText(input.appId)}` : text);
  switch (input.action) {
    case "open":
      return openTab(input, runtime);
    case "close":
      return id ? closeTabs(ids, runtime) : noTab(idRequired);
    case "activate":
      if (!id) return noTab(idRequired);
      if (!showForAgent(panes, () => panes.activateTabById(id)))
        return toolError(`Tab ${id} not found`);
      return { content: `Activated tab ${id}`, isError: false };
    case "list":
      return jsonToolResult(panes.listPanes());
    case "screenshot":
      return id ? captureTab(id, runtime) : noTab(screenshotIdRequired);
    default:
      return toolError(`Unknown tab action: ${labelText(input.action)}`);
  }
};

/** The one tab that is named, else all of the app that is. */
function tabIdsOf(input: JsonRecord, { panes }: AppRuntime): string[] {
  const [tabId, appId] = [textOf(input.tabId), textOf(input.appId)];
  if (tabId) return [tabId];
  const tabs = appId ? panes.tabStores.flatMap((store) => store.tabs) : [];
  return tabs
    .filter(({ config }) => "appId" in config && config.appId === appId)
    .map(({ id }) => id);
}

function closeTabs(ids: readonly string[], { panes }: AppRuntime): ClientToolResult {
  // A tab with something to lose asks the user, and would take a second request for the answer.
  const isAsking = (id: string) => {
    const tab = panes.getTabStoreByTabId(id)?.getTab(id);
    return tab && "pendingClose" in tab && tab.pendingClose;
  };
  const closed = ids.filter((id) => !isAsking(id) && panes.closeTabById(id));
  const ok = closed.length > 0;
  return jsonToolResult({ ok, closed }, { isError: !ok });
}
