import { fromPageUrl } from "../../../shared/url/scheme-url.ts";

/** What the values of a call are named by those who answer it elsewhere. A record among them gives its own names. */
const names: Record<string, string[]> = {
  "bookmarks.get": ["idOrIdList"],
  "bookmarks.getRecent": ["numberOfItems"],
  "bookmarks.search": ["query"],
  "tabs.remove": ["tabIds"],
  "tabs.setZoom": ["tabId", "zoomFactor"],
  "sessions.restore": ["sessionId"],
  "windows.get": ["windowId"],
  "windows.update": ["windowId"],
  "windows.remove": ["windowId"],
};

const leading = ["tabs.create", "tabs.update", "windows.create"];

/** `baseUrl` is that of the extension, whose own pages it names without it. */
export function payloadOf(
  type: string,
  values: unknown[],
  baseUrl: string,
): Record<string, unknown> {
  const usual = type.startsWith("tabs.") ? "tabId" : "id";
  // The first of several may be left out.
  const left = (names[type] ?? [usual]).slice(-values.length);
  const payload: Record<string, unknown> = {};
  for (const value of values) {
    if (value === null || value === undefined) left.shift();
    else if (typeof value === "object" && !Array.isArray(value)) Object.assign(payload, value);
    else payload[left.shift() ?? "value"] = value;
  }
  if (leading.includes(type) && payload.url !== undefined) {
    const full = (url: unknown) => fromPageUrl(URL.parse(String(url), baseUrl)?.href ?? "");
    payload.url = Array.isArray(payload.url) ? payload.url.map(full) : full(payload.url);
  }
  return payload;
}
