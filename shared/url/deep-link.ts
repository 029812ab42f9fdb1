/*
 * Turns the text of a link into a typed target: a file of a drive, an app's preview, a route
 * inside the program or an outside address. Scheme and host decide first; for an in-app link, what
 * follows the prefix is then read into a `RefPath`, which is turned into a file target or a route.
 * Only the path travels through these steps, while query and fragment are read again from the full
 * address, so both arguments have to come from the same link. Nothing is kept between calls.
 */
import { attempt } from "../attempt.ts";
import { ownValue } from "../json.ts";
import { type MediaKind, mediaKindFromPath } from "../types/file-types.ts";
import type { DesktopFocusTarget } from "../types/tab-config.ts";
import { DEEP_LINK_PREFIX, type TabLinkField } from "./build-deep-link.ts";
import { extractAppId, isTovaneHost, parseUrl, withScheme } from "./own-addresses.ts";
import { hasOwnScheme } from "./own-schemes.ts";

/**
 * As `fileLineReference` fills it, lines count from 1, and `endLine` comes only with a `line` and
 * is not below it.
 */
export interface LineReference {
  line?: number;
  endLine?: number;
}

type Optional<Name extends string> = Partial<Record<Name, string>>;

/** The places whose fields have the same names in a path and in a route. */
interface Places {
  store: Optional<"catalogItemId">;
  desktop: { computerId: string } & Optional<"spaceId" | "sessionId">;
  "browser-tab": { browserTabId: string } & Optional<"url" | "computerId">;
  terminal: { sessionId: string } & Optional<"computerId">;
  tab: { tabType: string; tabId: string } & Optional<TabLinkField>;
  settings: Optional<"section">;
  customize: Optional<"section">;
  new: Optional<"prompt">;
  connect: { token: string };
}

/** What a route calls the id of the kinds whose path holds just that. */
const idFields = {
  automation: "automationId",
  skill: "skillId",
  thread: "threadId",
  message: "messageId",
  "secret-collection": "collectionId",
  secret: "secretId",
} as const;

type IdKind = keyof typeof idFields;

/** The path of an in-app link, read. */
export type RefPath =
  | { kind: IdKind; id: string }
  | { kind: "app"; id: string; view?: "build" }
  | ({ kind: "file"; containerId: string; path: string } & LineReference)
  | { [Kind in keyof Places]: { kind: Kind } & Places[Kind] }[keyof Places];

/**
 * "desktop" is left out because its route also carries a `focusTarget`, which is no field of the
 * path.
 */
type PlainPlace = Exclude<keyof Places, "desktop">;

export type DeepLinkRoute =
  | { [Kind in IdKind]: { type: Kind } & Record<(typeof idFields)[Kind], string> }[IdKind]
  | { type: "app"; appId: string; view?: "build" }
  | ({ type: "desktop"; focusTarget?: DesktopFocusTarget } & Places["desktop"])
  | { [Kind in PlainPlace]: { type: Kind } & Places[Kind] }[PlainPlace];

export interface DriveFileTarget extends LineReference {
  type: "drive-file";
  containerId: string;
  path: string;
  /** In lower case; empty when there is none. */
  extension: string;
  previewType: PreviewType;
  url: string;
}

export type LinkTarget =
  | DriveFileTarget
  | { type: "app-preview"; appId: string; url: string }
  | { type: "deep-link"; route: DeepLinkRoute }
  | { type: "external"; url: string };

const textPreviews = {
  html: "html",
  htm: "html",
  md: "markdown",
  json: "data",
  csv: "data",
} as const;

export type PreviewType = (typeof textPreviews)[keyof typeof textPreviews] | MediaKind | "download";

/** What any text leads to, also an address that was typed without its scheme. */
export function parseLinkTarget(text: string): LinkTarget {
  const address = withScheme(text);
  const url = parseUrl(address);
  if (!url) return { type: "external", url: text };
  if (hasOwnScheme(url)) return refPathToLinkTarget(openPathOf(url), address);
  if (url.protocol !== "http:" && url.protocol !== "https:") return { type: "external", url: text };
  const appId = extractAppId(url);
  if (appId) return { type: "app-preview", appId, url: address };
  if (isRefUrl(url)) return refPathToLinkTarget(openPathOf(url), address);
  return { type: "external", url: address };
}

/** Whether a text is an in-app link. One under "/ref/" is, even when it names nothing. */
export function isTovaneOpenUrl(text: string): boolean {
  // No scheme is added here, so an address typed without one is no in-app link, though
  // `parseLinkTarget` may read it as one.
  const url = parseUrl(text);
  if (!url) return false;
  if (!hasOwnScheme(url)) return isRefUrl(url);
  return virtualPath(url).startsWith(DEEP_LINK_PREFIX) || !!parseOpenPath(openPathOf(url), text);
}

function isRefUrl(url: URL): boolean {
  return isTovaneHost(url.hostname) && url.pathname.startsWith(DEEP_LINK_PREFIX);
}

/** In a link of our own scheme, the host is the first step of the path. */
function virtualPath(url: URL): string {
  return hasOwnScheme(url) ? `/${url.host}${url.pathname}` : url.pathname;
}

function openPathOf(url: URL): string {
  const path = virtualPath(url);
  return path.startsWith(DEEP_LINK_PREFIX) ? path.slice(DEEP_LINK_PREFIX.length) : path;
}

export function refPathToLinkTarget(path: string, fullUrl: string): LinkTarget {
  const ref = parseOpenPath(path, fullUrl);
  if (!ref) return { type: "external", url: fullUrl };
  if (ref.kind !== "file") return { type: "deep-link", route: routeOf(ref, fullUrl) };
  const { kind: _, ...file } = ref;
  const dot = file.path.lastIndexOf(".");
  const extension = dot > 0 ? file.path.slice(dot + 1).toLowerCase() : "";
  const previewType = previewTypeForExtension(extension);
  return { type: "drive-file", ...file, extension, previewType, url: fullUrl };
}

function routeOf(ref: Exclude<RefPath, { kind: "file" }>, fullUrl: string): DeepLinkRoute {
  if (ref.kind === "app") return { type: "app", appId: ref.id, view: ref.view };
  // Works because no entry of `Places` has a field called `id`; one that got it would be taken for
  // an id kind here. A "secret-collection" with id "c" becomes `{ type: "secret-collection",
  // collectionId: "c" }`.
  if ("id" in ref) return { type: ref.kind, [idFields[ref.kind]]: ref.id } as DeepLinkRoute;
  const { kind: type, ...fields } = ref;
  if (type !== "desktop") return { type, ...fields } as DeepLinkRoute;
  const query = parseUrl(fullUrl)?.searchParams ?? new URLSearchParams();
  return { type, ...fields, focusTarget: parseDesktopFocusTarget(query) } as DeepLinkRoute;
}

/** Reads what follows "/ref/"; null when it names nothing. */
export function parseOpenPath(path: string, fullUrl: string): RefPath | null {
  // Splitting comes before decoding, so an escaped slash stays inside its step: "app/x%2Fy" has
  // the id "x/y". An escape that cannot be decoded leaves no steps, and the result is null.
  const segments = attempt(() => path.split("/").filter(Boolean).map(decodeURIComponent));
  const [kind, id, ...rest] = segments ?? [];
  const query = (key: string) => searchParam(fullUrl, key);
  // This kind and the next three open without an id, so they must be handled before the check that
  // asks for one.
  if (kind === "store") return { kind, catalogItemId: id };
  if (kind === "settings" || kind === "customize") return { kind, section: id };
  if (kind === "new") return { kind, prompt: query("prompt") };
  if (!kind || !id) return null;
  switch (kind) {
    case "app":
      return { kind, id, view: query("view") === "build" ? "build" : undefined };
    case "file":
      if (rest.length === 0 || [id, ...rest].some(leadsElsewhere)) return null;
      return { kind, containerId: id, path: rest.join("/"), ...fileLineReference(fullUrl) };
    case "desktop":
      // The keys of the query differ from some fields: "space" fills `spaceId`, and below
      // "computer" fills `computerId` and "container" fills `containerId`.
      return { kind, computerId: id, spaceId: query("space"), sessionId: query("sessionId") };
    case "browser-tab":
      return { kind, browserTabId: id, url: query("url"), computerId: query("computer") };
    case "terminal":
      return { kind, sessionId: id, computerId: query("computer") };
    case "tab":
      if (!rest[0]) return null;
      return {
        kind,
        tabType: id,
        tabId: rest[0],
        browserTabId: query("browserTabId"),
        url: query("url"),
        appId: query("appId"),
        threadId: query("threadId"),
        containerId: query("container"),
        path: query("path"),
        sessionId: query("sessionId"),
        computerId: query("computer"),
      };
    case "connect":
      return { kind, token: id };
    default:
      // With `in` instead of `Object.hasOwn`, a step such as "constructor" would pass as a kind.
      return Object.hasOwn(idFields, kind) ? { kind: kind as IdKind, id } : null;
  }
}

/** With dots for a step, a link would aim the user's signed request at another route. */
function leadsElsewhere(segment: string): boolean {
  // Splits once more because the step is already decoded: "a%2F..%2Fb" arrives as "a/../b". A name
  // such as "a..b" is fine, as only whole steps count.
  return segment.split("/").some((step) => step === "." || step === "..");
}

export function fileLineReference(fullUrl: string): LineReference {
  // Takes "#L3", "#L3-7" and "#L3-L7". Without such a fragment both parts are undefined, and
  // "line" and "endLine" of the query step in.
  const [, first, last] = /^#L(\d+)(?:-L?(\d+))?$/i.exec(parseUrl(fullUrl)?.hash ?? "") ?? [];
  const line = positiveLine(first ?? searchParam(fullUrl, "line"));
  if (!line) return {};
  const endLine = positiveLine(last ?? searchParam(fullUrl, "endLine"));
  // An end before the start is dropped and the start kept: "#L7-L3" gives `{ line: 7 }`.
  return endLine && endLine >= line ? { line, endLine } : { line };
}

export function positiveLine(text: string | undefined): number | undefined {
  // `Number` alone would also take "1e3", " 5" or an empty text. Digits too many for a safe
  // integer are refused below.
  const line = /^\d+$/.test(text ?? "") ? Number(text) : 0;
  return Number.isSafeInteger(line) && line > 0 ? line : undefined;
}

export function parseDesktopFocusTarget(query: URLSearchParams): DesktopFocusTarget | undefined {
  // A known `focus` without its id ends in undefined and does not fall back to `focusTabType` and
  // `focusTabId`.
  if (query.get("focus") === "browserTab") {
    const browserTabId = query.get("browserTabId");
    return browserTabId ? { type: "browser-tab", browserTabId } : undefined;
  }
  if (query.get("focus") === "terminal") {
    const sessionId = query.get("sessionId");
    return sessionId ? { type: "terminal-session", sessionId } : undefined;
  }
  const tabType = query.get("focusTabType");
  const tabId = query.get("focusTabId");
  return tabType && tabId ? { type: "tovane-tab", tabType, tabId } : undefined;
}

export function previewTypeForExtension(extension: string): PreviewType {
  // The dot makes a path of the bare extension, since `mediaKindFromPath` is given paths.
  return ownValue(textPreviews, extension) ?? mediaKindFromPath(`.${extension}`) ?? "download";
}

export function searchParam(fullUrl: string, key: string): string | undefined {
  // A key that is there without a value gives "", not undefined.
  return parseUrl(fullUrl)?.searchParams.get(key) ?? undefined;
}
