/*
 * Finds the mentions in the text of a message and reads each link back into the fields it was
 * written from. `findMarkdownLinks` supplies label, address and place; `parseMentionLink` then
 * checks host and prefix, and `targetOf` maps the steps of the path and the query to a mention. A
 * link that fails on the way gives null and is left out of the result.
 */
import { attempt } from "../attempt.ts";
import { WEB_ORIGIN, WEBSITE_URL } from "../build-settings/public-addresses.ts";
import { MENTION_FILE_KINDS, type Mention } from "../types/mention.ts";
import { DEEP_LINK_PREFIX } from "./build-deep-link.ts";
import { findMarkdownLinks } from "./markdown-links.ts";

/**
 * Without label and address, which `parseMentionLink` adds from its own arguments.
 */
type Target = Omit<Mention, "label" | "url">;

export function isOwnWebHost(hostname: string): boolean {
  // The dot before both names lets a host and its subdomains pass: "a.x.test" belongs to "x.test",
  // but "notx.test" does not.
  return [WEB_ORIGIN, WEBSITE_URL].some((url) =>
    `.${hostname}`.endsWith(`.${new URL(url).hostname}`),
  );
}

/** Null for any link that is not a mention. */
export function parseMentionLink(url: string, label: string): Mention | null {
  const link = attempt(() => new URL(url));
  if (!link || !isOwnWebHost(link.hostname) || !link.pathname.startsWith(DEEP_LINK_PREFIX)) {
    return null;
  }
  const parts = link.pathname.slice(DEEP_LINK_PREFIX.length).split("/").filter(Boolean);
  // Decoded after the split, so an escaped slash stays within its id. If decoding fails there is
  // no type, and the result is null.
  const [type, id, ...rest] = attempt(() => parts.map(decodeURIComponent)) ?? [];
  const target = type && id ? targetOf(type, id, rest, link.searchParams) : null;
  return target && { ...target, label, url };
}

function targetOf(type: string, id: string, rest: string[], query: URLSearchParams): Target | null {
  // An empty value counts as absent here, unlike in `searchParam`.
  const field = (key: string) => query.get(key) || undefined;
  // Apps and threads go by their bare id, and a tab by "tab:" with the second step, since its
  // first one is the type: "tab/browser/t" gives "tab:t".
  const typedId = `${type}:${id}`;
  switch (type) {
    case "file":
      return rest.length > 0 ? fileTarget(id, rest.join("/"), field("kind")) : null;
    case "app":
      return { id, type, itemType: "app", appId: id, iconName: "package" };
    case "automation":
      return { id: typedId, type, automationId: id, iconName: "clock" };
    case "skill":
      return { id: typedId, type, skillId: id, iconName: "brain" };
    case "thread":
      return { id, type, threadId: id, iconName: "chat-circle" };
    case "secret-collection":
      return { id: typedId, type, collectionId: id, iconName: "folder-lock" };
    case "secret":
      return { id: typedId, type, secretId: id, iconName: "key" };
    case "tab":
      if (!rest[0]) return null;
      return {
        id: `tab:${rest[0]}`,
        type,
        tabType: id,
        tabId: rest[0],
        showTabMarker: true,
        browserTabId: field("browserTabId"),
        pageUrl: field("url"),
        appId: field("appId"),
        threadId: field("threadId"),
        containerId: field("container"),
        path: field("path"),
        sessionId: field("sessionId"),
        computerId: field("computer"),
        iconName: "browser",
      };
    case "browser-tab":
      return {
        id: typedId,
        type,
        browserTabId: id,
        pageUrl: field("url"),
        computerId: field("computer"),
        iconName: "globe",
      };
    case "terminal":
      return { id: typedId, type, sessionId: id, computerId: field("computer"), iconName: type };
    // Kinds that can be opened but not mentioned, such as "message" or "desktop", end here.
    default:
      return null;
  }
}

/** The link does not tell a file from a folder; a dot in the path is taken for an extension. */
function fileTarget(containerId: string, path: string, kind: string | undefined): Target {
  const type = path.includes(".") ? "file" : "folder";
  // Only a known kind replaces the guess: "code" with "?kind=repo" keeps the type "folder" but
  // gets the item type "repo".
  const itemType = MENTION_FILE_KINDS.find((known) => known === kind) ?? type;
  return {
    id: `${type}:${containerId}:${path}`,
    type,
    itemType,
    containerId,
    path,
    iconName: type,
  };
}

/** The mentions in the text of a message, each with the place of its link. */
export function findMentionLinks(text: string): { mention: Mention; start: number; end: number }[] {
  // Spares texts without any in-app link the search by regular expression.
  if (!text.includes(DEEP_LINK_PREFIX)) return [];
  return findMarkdownLinks(text).flatMap(({ label, url, start, end }) => {
    const mention = parseMentionLink(url, label);
    return mention ? { mention, start, end } : [];
  });
}

export function hasMentionLinks(text: string | null | undefined): boolean {
  // Reads the links in full, so one to another host does not count; null is taken as an empty
  // text.
  return findMentionLinks(text ?? "").length > 0;
}

/** A node of the rich-text editor's document. */
export interface EditorNode {
  type?: string;
  text?: string;
  attrs?: object;
  /**
   * `href` is unknown, so it has to be checked for being a string before it is read as an address.
   */
  marks?: { type: string; attrs?: { href?: unknown } }[];
  content?: EditorNode[];
}
