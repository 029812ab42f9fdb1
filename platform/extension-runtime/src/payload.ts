/** What the values of a call are named by those who answer it elsewhere. A record among them gives its own names. */
const names: Record<string, string[]> = {
  "bookmarks.get": ["idOrIdList"],
  "bookmarks.getRecent": ["numberOfItems"],
  "bookmarks.search": ["query"],
  "tabs.remove": ["tabIds"],
  "sessions.restore": ["sessionId"],
  "windows.get": ["windowId"],
  "windows.update": ["windowId"],
  "windows.remove": ["windowId"],
};

export function payloadOf(type: string, values: unknown[]): Record<string, unknown> {
  const usual = type.startsWith("tabs.") ? "tabId" : "id";
  const left = [...(names[type] ?? [usual])];
  const payload: Record<string, unknown> = {};
  for (const value of values) {
    if (value === null || value === undefined) left.shift();
    else if (typeof value === "object" && !Array.isArray(value)) Object.assign(payload, value);
    else payload[left.shift() ?? "value"] = value;
  }
  return payload;
}
