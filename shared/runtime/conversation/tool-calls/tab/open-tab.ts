import { textOf } from "../../../../json.ts";
import { toError } from "../../../../to-error.ts";
import type { JsonRecord } from "../../../../types/chat.ts";
import type { ClientToolResult } from "../../../../types/realtime.ts";
import type { TabConfig } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { AppTab } from "../../../apps/app-tab/app-tab.ts";
import { type PaneId, paneForTabType } from "../../../workspace/panes/open-defaults.ts";
import {
  fileTabOpenError,
  parseTabOpenInput,
} from "../../../workspace/tabs/config/tab-config-schemas.ts";
import { jsonToolResult, toolError } from "../client-tool.ts";
import { refuseWhereWritten, showForAgent } from "./show-for-agent.ts";
import { completeTabOpenInput } from "./tab-open-input.ts";

const previewLimitMs = 45_000;
const previewPollMs = 50;

/** What other tools create, and this one only shows. */
const liveResources = {
  browser: { field: "browserTabId", listCall: "browser { sessions: {} }" },
  terminal: { field: "sessionId", listCall: "terminal { list: {} }" },
};

export async function openTab(given: JsonRecord, runtime: AppRuntime): Promise<ClientToolResult> {
  if (given.appId) await runtime.drive.data.whenRead();
  const input = completeTabOpenInput(given, runtime);
  const fileError = fileTabOpenError(input);
  if (fileError) return toolError(`Error: ${fileError}`);
  if (input.type === "browser" || input.type === "terminal") {
    return showLiveResource(input.type, input, runtime);
  }

  let config: TabConfig;
  try {
    config = parseTabOpenInput(input);
  } catch (error) {
    return toolError(`Error: ${toError(error).message}`);
  }
  const { type } = config;
  if (!runtime.canOpenTab(type)) return toolError(`Error: this client cannot open "${type}" tabs.`);

  const { panes } = runtime;
  const target = paneOf(input) ?? paneForTabType(config);
  const open = panes.navigation.findOpenTab(target, config);
  const refusal = await refuseWhereWritten(runtime, target, open);
  if (refusal) return refusal;
  const tab = showForAgent(panes, () =>
    panes.navigation.openResource({ config, target, keepPreview: true }),
  );
  if (tab.type === "app") return waitForAppPreview(tab);
  if (tab.type === "file") {
    await tab.content.load(runtime);
    const { loadError, loadState } = tab.content;
    if (loadState === "error") return toolError(`Error: ${loadError || "File not found"}`);
  }
  const label = config.type === "file" ? config.filePath : type;
  return jsonToolResult({ ok: true, tabId: tab.id, type, label });
}

async function showLiveResource(
  type: keyof typeof liveResources,
  input: JsonRecord,
  runtime: AppRuntime,
): Promise<ClientToolResult> {
  const { browser, panes } = runtime;
  const { field, listCall } = liveResources[type];
  const resourceId = textOf(input[field]);
  if (!resourceId) {
    return toolError(
      `Error: ${field} is required to open a ${type} tab. Create the resource with the ${type} tool first, then open it by id.`,
    );
  }
  const target = paneOf(input) ?? "work";
  const open = panes
    .get(target)
    .tabs.tabs.find(({ config }) => Reflect.get(config, field) === resourceId);
  const refusal = await refuseWhereWritten(runtime, target, open);
  if (refusal) return refusal;
  // A tab that the agent has just opened is in no row of this device yet.
  const page = type === "browser" ? await browser.findTabForAgent(resourceId) : null;
  const { url, title } = page ?? {};
  const config = { type: "browser", browserTabId: resourceId, url, title } as const;
  const isIncognito = browser.viewTabs.get(resourceId)?.incognito === true;
  const tab = showForAgent(panes, () =>
    page
      ? panes.navigation.openResource({ config, target })
      : !isIncognito && panes.navigation.openBackgroundResource(resourceId, { target }),
  );
  if (tab) return jsonToolResult({ ok: true, tabId: tab.id, type, resourceId });
  return toolError(
    `Error: ${type} resource ${resourceId} not found (it may have ended). Call ${listCall} to list live resources.`,
  );
}

function paneOf({ pane }: JsonRecord): PaneId | undefined {
  return pane === "chat" || pane === "work" ? pane : undefined;
}

export async function waitForAppPreview(
  tab: Pick<AppTab, "id" | "preview">,
): Promise<ClientToolResult> {
  const deadline = Date.now() + previewLimitMs;
  const isSettled = () => ["ready", "error"].includes(tab.preview.view.loadStatus);
  while (!isSettled() && Date.now() < deadline) {
    await new Promise((resolve) => setTimeout(resolve, previewPollMs));
  }
  const { lastError, loadStatus } = tab.preview.view;
  const ok = loadStatus === "ready";
  const failure = isSettled()
    ? lastError || "Preview failed to load."
    : `Preview did not load within ${previewLimitMs / 1000} seconds.`;
  const status = ok ? "loaded" : "failed";
  const error = ok ? undefined : failure;
  // Without its address, which lets only the user in: the agent's own browser would read that it has expired.
  return jsonToolResult({ ok, tabId: tab.id, type: "app", status, error }, { isError: !ok });
}
