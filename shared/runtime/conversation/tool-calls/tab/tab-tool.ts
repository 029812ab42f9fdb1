/*
 * Carries out the agent's actions on tabs: it works out which tabs are meant, then hands them to
 * the step for the action. Closing takes all the tabs found, while activating and capturing take
 * the first. Bad input and tabs that are not found come back as error results, so the agent can
 * correct its call.
 */
import { when } from "mobx";
import { textOf } from "../../../../json.ts";
import { labelText } from "../../../../tools/label-text.ts";
import type { JsonRecord } from "../../../../types/chat.ts";
import type { ClientToolResult } from "../../../../types/realtime.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { type ClientToolHandler, jsonToolResult, toolError } from "../client-tool.ts";
import { openTab } from "./open-tab.ts";
import { refuseWhereWritten, showForAgent } from "./show-for-agent.ts";
import { captureTab } from "./tab-screenshot.ts";

const idRequired = "Error: tabId or appId is required";
const screenshotIdRequired =
  "Error: tabId is required. Copy the Tovane tab id (`tab-...`) from open tabs / window context. Do not use desktop.screen_capture to see a Tovane tab.";

/** A web page or an app says first whether it would lose something. If so, the user decides. */
const answerMs = 5000;

/** The agent's hands on the tabs of this page. */
export const runTabTool: ClientToolHandler = async ({ input }, runtime) => {
  const { panes } = runtime;
  const ids = tabIdsOf(input, runtime);
  const [id] = ids;
  // When an app was named, the error speaks of the app, since a missing id is not what went wrong.
  const noTab = (text: string) =>
    toolError(input.appId ? `No tabs found for appId ${labelText(input.appId)}` : text);
  switch (input.action) {
    case "open":
      return openTab(input, runtime);
    case "close":
      return id ? closeTabs(ids, runtime) : noTab(idRequired);
    case "activate":
      return id ? activateTab(id, runtime) : noTab(idRequired);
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
  // Taken as it is, without a look whether the tab exists; the actions find that out themselves.
  if (tabId) return [tabId];
  const tabs = appId ? panes.tabStores.flatMap((store) => store.tabs) : [];
  return tabs
    .filter(({ config }) => "appId" in config && config.appId === appId)
    .map(({ id }) => id);
}

async function activateTab(id: string, runtime: AppRuntime): Promise<ClientToolResult> {
  const { panes } = runtime;
  const pane = panes.getPaneForTabId(id);
  if (!pane) return toolError(`Tab ${id} not found`);
  // Comes before the tab is shown, so a refused call changes nothing in front of the user.
  const refusal = await refuseWhereWritten(runtime, pane.id, pane.tabs.getTab(id));
  if (refusal) return refusal;
  showForAgent(panes, () => panes.activateTabById(id));
  return { content: `Activated tab ${id}`, isError: false };
}

async function closeTabs(ids: readonly string[], { panes }: AppRuntime): Promise<ClientToolResult> {
  // A tab with something to lose asks the user, and would take a second request for the answer.
  const mayClose = (id: string) => {
    const list = panes.getTabStoreByTabId(id);
    const tab = list?.getTab(id);
    return list?.canCloseTab(id) && !(tab && "pendingClose" in tab && tab.pendingClose);
  };
  // Leaves out tabs that are unknown, may not be closed, or already wait for the user's answer.
  const closing = ids.filter(mayClose);
  for (const id of closing) panes.closeTabById(id);
  // A tab is settled once it is gone or has a question pending, as `mayClose` is false for both.
  // On a timeout `when` rejects; that is swallowed, and the result tells what has closed by then.
  await when(() => !closing.some(mayClose), { timeout: answerMs }).catch(() => {});
  const closed = closing.filter((id) => !panes.getPaneForTabId(id));
  // One closed tab is enough: if `a` closes and `b` asks the user, the result is `ok: true` with
  // `closed: ["a"]`. Nothing closed counts as an error.
  const ok = closed.length > 0;
  return jsonToolResult({ ok, closed }, { isError: !ok });
}
