import type { RunningExtension } from "./running-extension.ts";

/** Where a tab is, only who may read tabs or its site learns. Goes for all tabs in what an extension is told. */
export function asSeenBy<Value>(extension: RunningExtension, value: Value): Value {
  if (extension.has("tabs")) return value;
  if (Array.isArray(value)) return value.map((entry) => asSeenBy(extension, entry)) as Value;
  if (typeof value !== "object" || value === null) return value;
  const { url, title, ...rest } = value as { url?: string; title?: string; tabs?: unknown };
  if (rest.tabs) rest.tabs = asSeenBy(extension, rest.tabs);
  const { id } = rest as { id?: number };
  return (url !== undefined && extension.sites.mayReach(url, id) ? value : rest) as Value;
}
