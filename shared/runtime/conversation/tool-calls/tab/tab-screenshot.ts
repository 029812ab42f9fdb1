import type { ClientToolResult, ToolResultFile } from "../../../../types/realtime.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { TabSnapshot } from "../../../workspace/tabs/switcher/tab-snapshot-cache.ts";
import { isWebContentTabType } from "../../../workspace/tabs/tab-snapshot-key.ts";
import { isKeptFromAgent } from "../../thread/context/tab-context.ts";
import { toolError } from "../client-tool.ts";

export async function captureTab(id: string, runtime: AppRuntime): Promise<ClientToolResult> {
  const { panes, tabs } = runtime;
  const tab = panes.getTabStoreByTabId(id)?.getTab(id);
  if (!tab || isKeptFromAgent(tab)) return toolError(`Tab ${id} not found`);
  if (!tabs.takeScreenshot) return toolError("Tab screenshot is not available on this client.");

  const isShown = () => panes.tabStores.some(({ activeTabId }) => activeTabId === id);
  const take = () => tabs.takeScreenshot?.(tabs.snapshotKeyForTab(tab), true);
  const notShown = toolError(`Tab ${id} could not be shown for capture`);
  // A native view can be captured while it is hidden; all else is cut out of the window.
  const hasOwnView = isWebContentTabType(tab.type);
  if (!hasOwnView && !isShown() && !panes.activateTabById(id)) return notShown;
  let capture = await take();
  if (!capture && !isShown()) {
    if (!panes.activateTabById(id)) return notShown;
    capture = await take();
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

async function screenshotToToolFile({
  uri,
  width,
  height,
}: TabSnapshot): Promise<ToolResultFile | null> {
  const [head, named] = /^data:image\/([\w+.-]+);base64,/.exec(uri) ?? [];
  const data = head ? uri.slice(head.length) : await readAsBase64(uri).catch(() => "");
  if (!data) return null;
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
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""));
}
