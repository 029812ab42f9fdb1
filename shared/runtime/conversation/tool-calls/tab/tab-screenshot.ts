/*
 * Turns one tab into a picture that a tool call can hand to the agent. The tab is looked up with
 * its pane, a browser tab is referred to another tool, and the rest are captured where they are if
 * that can work, else brought to the front for as long as the capture takes. Whatever snapshot
 * comes back is then turned into base64 with a type and a size. Failures on the way are returned
 * as tool errors that say what to do next.
 */
import type { ClientToolResult, ToolResultFile } from "../../../../types/realtime.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Pane } from "../../../workspace/panes/pane.ts";
import type { PaneStore } from "../../../workspace/panes/pane-store.ts";
import type { TabSnapshot } from "../../../workspace/tabs/switcher/tab-snapshot-cache.ts";
import { isKeptFromAgent } from "../../thread/context/tab-context.ts";
import { jsonToolResult, toolError } from "../client-tool.ts";
import { refuseWhereWritten, showForAgent } from "./show-for-agent.ts";

export async function captureTab(id: string, runtime: AppRuntime): Promise<ClientToolResult> {
  const { panes, tabs } = runtime;
  const pane = panes.getPaneForTabId(id);
  const tab = pane?.tabs.getTab(id);
  if (!pane || !tab || isKeptFromAgent(tab)) return toolError(`Tab ${id} not found`);
  // Only the calls of that tool are held against what the space says of web pages.
  if (tab.type === "browser") {
    const { browserTabId } = tab;
    return jsonToolResult({
      browserTabId,
      next: 'Take it by the action "screenshot" of "browser"',
    });
  }
  if (!tabs.takeScreenshot) return toolError("Tab screenshot is not available on this client.");

  const take = async () => tabs.takeScreenshot?.(tabs.snapshotKeyForTab(tab), true);
  // A tab that is active in a hidden pane does not count as shown, so both conditions are needed.
  const isShown = pane.visible && pane.tabs.activeTabId === id;
  // A native view can be captured while it is hidden; all else is cut out of the window.
  let capture = isShown || tab.type === "app" ? await take() : null;
  // Reached by a hidden tab that is no app, or by a hidden app whose capture gave nothing. A shown
  // tab is not tried twice.
  if (!capture && !isShown) {
    // Asked before anything moves on the page, so a refusal leaves the layout as it was.
    const refusal = await refuseWhereWritten(runtime, pane.id, tab);
    if (refusal) return refusal;
    capture = await whileShown(id, panes, pane, take);
  }
  if (!capture) {
    return toolError(
      `Could not capture tab ${id} (${tab.type}). If it just opened, call wait then retry tab screenshot. Do not use desktop.screen_capture for a Tovane tab — that photographs the whole computer.`,
    );
  }

  const file = await screenshotToToolFile(capture);
  if (!file) return toolError(`Tab ${id} capture was not a usable image`);
  return {
    content: `Captured Tovane tab ${id} (${tab.type}) at ${file.width}x${file.height}. This is the tab content, not the computer screen.`,
    isError: false,
    files: [file],
  };
}

/** What was in front before comes back, unless the user has gone on there meanwhile. */
async function whileShown<Value>(
  id: string,
  panes: PaneStore,
  pane: Pane,
  work: () => Promise<Value>,
): Promise<Value> {
  const { activePaneId } = panes;
  const { visible, tabs } = pane;
  const { activeTabId } = tabs;
  // Copied before the switch, so that changes to the live set during the work do not reach this
  // list.
  const selectedTabIds = [...tabs.selectedTabIds];
  showForAgent(panes, () => panes.activateTabById(id));
  try {
    return await work();
  } finally {
    // The tab must still be in front in its pane, and the active pane must be the one noted before
    // the switch; otherwise nothing is put back.
    if (tabs.activeTabId === id && panes.activePaneId === activePaneId) {
      if (activeTabId) tabs.setActiveTab(activeTabId);
      for (const selected of selectedTabIds) tabs.selectedTabIds.add(selected);
      if (!visible) pane.setVisible(false);
    }
  }
}

async function screenshotToToolFile({
  uri,
  width,
  height,
}: TabSnapshot): Promise<ToolResultFile | null> {
  // For `data:image/png;base64,AAAA`, `head` is everything up to the comma, `named` is `png` and
  // the slice leaves `AAAA`. Any other address leaves both undefined and is read as a file.
  const [head, named] = /^data:image\/([\w+.-]+);base64,/.exec(uri) ?? [];
  const data = head ? uri.slice(head.length) : await readAsBase64(uri).catch(() => "");
  if (!data) return null;
  // Without a data address the name decides: `/tmp/a.webp` gives `webp`, while `/tmp/a.jpg` falls
  // through to `jpeg`, with `jpg` as its extension and `image/jpeg` as its type.
  const format =
    named?.toLowerCase() ?? ["png", "webp"].find((ext) => uri.includes(`.${ext}`)) ?? "jpeg";
  const ext = format === "jpeg" ? "jpg" : format;
  return {
    data,
    ext,
    mimeType: `image/${format}`,
    name: "tab-screenshot",
    fileType: "image",
    width,
    height,
  };
}

async function readAsBase64(uri: string): Promise<string> {
  const address = uri.startsWith("/") ? `file://${uri}` : uri;
  const response = address.startsWith("file:") ? await fetch(address) : null;
  if (!response?.ok) return "";
  const bytes = new Uint8Array(await response.arrayBuffer());
  // `btoa` wants one character for each byte. `Array.from` builds a plain array, since the `map`
  // of a `Uint8Array` would turn the characters back into numbers.
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""));
}
