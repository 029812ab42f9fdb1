/*
 * Works out what a matched rule does to an address or to a set of headers, without any state of
 * its own. targetOf turns a redirect or an upgrade into a new address, with transformed for
 * changes to single parts. withEdits applies a list of header edits, strongest first, to a copy of
 * the headers.
 */
import { toPageUrl } from "../../../shared/url/scheme-url.ts";
import type { HeaderMap } from "../../desktop/contract.ts";
import type { HeaderEdit, RuleAction, UrlTransform } from "./declarative-rule.ts";

/** Where a rule leads a request. Null when it is there already, or for an address that is none. */
export function targetOf(
  { type, redirect = {} }: RuleAction,
  url: string,
  pattern: RegExp,
  baseUrl: string,
): string | null {
  const { extensionPath, regexSubstitution, transform } = redirect;
  const find = () => {
    if (type === "upgradeScheme") return url.replace(/^http:/, "https:");
    if (extensionPath) return new URL(extensionPath, baseUrl).href;
    if (transform) return transformed(url, transform);
    if (regexSubstitution === undefined) return toPageUrl(redirect.url ?? url);
    return url.replace(pattern, (...found: string[]) =>
      regexSubstitution.replace(/\\([\d\\])/g, (_, mark) =>
        mark === "\\" ? mark : (found[Number(mark)] ?? ""),
      ),
    );
  };
  const target = URL.parse(find());
  return target && /^https?:$/.test(target.protocol) && target.href !== url ? target.href : null;
}

function transformed(url: string, { queryTransform = {}, ...parts }: UrlTransform): string {
  const target = new URL(url);
  const set = (name: "hostname" | "port" | "pathname" | "search" | "hash", value?: string) => {
    if (value !== undefined) target[name] = value;
  };
  // The scheme goes before the port, because a URL drops a port that is the default of its scheme:
  // 80 set while it is still http would be lost on the way to https.
  if (parts.scheme) target.protocol = parts.scheme;
  if (parts.username !== undefined) target.username = parts.username;
  if (parts.password !== undefined) target.password = parts.password;
  set("hostname", parts.host);
  set("port", parts.port);
  set("pathname", parts.path);
  set("search", parts.query);
  set("hash", parts.fragment);
  // Each change writes the whole query anew, perhaps in other letters, and the page would be led on without an end.
  const { searchParams: query } = target;
  const { removeParams = [], addOrReplaceParams = [] } = queryTransform;
  // Even a delete that finds nothing would write ?c=%20d&e as ?c=+d&e=, which differs from the
  // address asked for.
  for (const name of removeParams) if (query.has(name)) query.delete(name);
  for (const { key, value, replaceOnly = false } of addOrReplaceParams) {
    if (query.has(key) ? query.get(key) !== value : !replaceOnly) query.set(key, value);
  }
  return target.href;
}

/** The first edit of a header holds; only what is appended joins it. */
export function withEdits(headers: HeaderMap, edits: HeaderEdit[], separator: string): HeaderMap {
  const changed = new Map(Object.entries(headers));
  const edited = new Map<string, string>();
  for (const { header, operation, value = "" } of edits) {
    const name = header.toLowerCase();
    const before = edited.get(name);
    // After a remove nothing more counts, after a set or an append only further appends do.
    if (before && (before === "remove" || operation !== "append")) continue;
    edited.set(name, operation);
    // Names are compared without case, and the spelling already there is kept, so a header does
    // not end up in the map twice.
    const key = [...changed.keys()].find((one) => one.toLowerCase() === name) ?? header;
    const known = changed.get(key);
    if (operation === "remove") changed.delete(key);
    else if (operation === "append" && known !== undefined) {
      changed.set(key, `${known}${separator}${value}`);
    } else changed.set(key, value);
  }
  return Object.fromEntries(changed);
}
