import { toPageUrl } from "../../../shared/url/scheme-url.ts";
import type { RunningExtension } from "./running-extension.ts";

/** Whether a call or an event has tabs to tell of. Others name addresses of their own, such as those of bookmarks. */
export const tellsOfTabs = (type: string) => /^(tabs|windows|sessions)\./.test(type);

/** Where a tab is, only who may read tabs or its site learns. Goes for all tabs in what an extension is told. */
export function asSeenBy<Value>(extension: RunningExtension, value: Value): Value {
  if (Array.isArray(value)) return value.map((entry) => asSeenBy(extension, entry)) as Value;
  if (typeof value !== "object" || value === null) return value;
  const { url, title, favIconUrl, ...rest } = value as Record<string, unknown>;
  const shown = { ...rest };
  for (const name of ["tab", "tabs", "window"]) {
    if (name in rest) shown[name] = asSeenBy(extension, rest[name]);
  }
  const isKnown =
    extension.has("tabs") ||
    (typeof url === "string" && extension.mayRead(url, rest.id as number | undefined));
  if (!isKnown) return shown as Value;
  // Extensions compare it with what `runtime.getURL` answers.
  const address = typeof url === "string" ? { url: toPageUrl(url) } : {};
  const looks = { ...(title !== undefined && { title }), ...(favIconUrl ? { favIconUrl } : {}) };
  return { ...shown, ...looks, ...address } as Value;
}
