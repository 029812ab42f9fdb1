import type { BrowserBridge } from "../../types/browser-bridge.ts";
import { replaceMembers } from "../testing.ts";
import { startPanes } from "../workspace/panes/testing.ts";
import { DesktopBrowserStore } from "./pages/desktop-browser-store.ts";

/** An engine that holds pages and does as it is told. */
export function startBrowser() {
  const calls: string[] = [];
  /** To which pages were led. */
  const addresses: string[] = [];
  const requests: { name: string; request: unknown }[] = [];
  /** How pages were to be made. */
  const created: { isByAgent?: boolean }[] = [];
  const refusals = new Set<string>();
  const answers = new Map<string, unknown>([
    ["lifecycle.list", []],
    ["host.question", null],
    ["getZoom", 0],
  ]);
  const places = new Map<string, string>();
  const listeners = new Set<[name: string, listener: (event: unknown) => void]>();
  const invoke = async (method: string, params: Record<string, unknown> = {}) => {
    const { browserTabId, partition, input } = params;
    const name = method.replace(/^browser\.(engine|product)\./, "");
    calls.push(name);
    if (name === "lifecycle.create") created.push(Object(input));
    if (partition) places.set(String(browserTabId), String(partition));
    if (refusals.delete(name)) return { ok: false, code: "failed", message: "Out of memory" };
    if (answers.has(name)) return { ok: true, value: await answers.get(name) };
    if (name === "tab.prepare") return { ok: true, value: params };
    const { url = "" } = (input ?? {}) as { url?: string };
    if (name === "navigation.navigate") addresses.push(url);
    const status = { title: "", loading: false, canGoBack: false, canGoForward: false };
    return { ok: true, value: { ...status, browserTabId, url, navigationGeneration: 1 } };
  };
  const bridge = new Proxy({ engineInvoke: invoke, productInvoke: invoke } as object, {
    get: (known, name: string) =>
      Reflect.get(known, name) ??
      (name.startsWith("on")
        ? (listener: (event: unknown) => void) => {
            const entry: [string, typeof listener] = [name, listener];
            listeners.add(entry);
            return () => listeners.delete(entry);
          }
        : async (request: unknown) => {
            requests.push({ name, request });
            return answers.get(name);
          }),
  }) as BrowserBridge;
  const { goTo, panes, runtime, tabs } = startPanes();
  const ownWindow = { id: "window", listIds: async () => ["window"] };
  const browser = new DesktopBrowserStore(runtime, bridge, ownWindow, async () => "device");
  Object.defineProperty(runtime, "browser", { value: browser });
  replaceMembers(runtime, { canBrowse: true });
  browser.init();
  return {
    addresses,
    answers,
    browser,
    calls,
    created,
    goTo,
    panes,
    places,
    refusals,
    /** What was asked without the engine's procedures. */
    requests,
    runtime,
    tabs,
    tell(name: string, event: object) {
      for (const [type, listener] of listeners) if (type === name) listener(event);
    },
    pageTab: (at: number) => {
      const tab = tabs.tabsOfType("browser")[at];
      if (!tab) throw new Error("No such tab");
      return tab;
    },
  };
}
