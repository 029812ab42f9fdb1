export const DEEP_LINK_PREFIX = "/ref/";

/** The first part of an in-app link's path. */
export type DeepLinkKind =
  | "app"
  | "store"
  | "automation"
  | "skill"
  | "thread"
  | "message"
  | "file"
  | "desktop"
  | "browser-tab"
  | "terminal"
  | "tab"
  | "secret-collection"
  | "secret"
  | "settings"
  | "customize"
  | "new";

type MaybeText = string | null;
type QueryFields = Record<string, string | number | boolean | null | undefined>;
type Texts<Name extends string> = Partial<Record<Name, MaybeText>>;

interface Lines {
  line?: number | null;
  endLine?: number | null;
}

/** What the query of a link to a tab may say about it. */
export type TabLinkField =
  | "browserTabId"
  | "url"
  | "appId"
  | "threadId"
  | "containerId"
  | "path"
  | "sessionId"
  | "computerId";

export function buildDeepLinkPath(
  kind: DeepLinkKind,
  segments: readonly (MaybeText | undefined)[],
  fields: QueryFields = {},
): string {
  const named = segments.flatMap((segment) => (segment ? encodeSegment(segment) : []));
  return DEEP_LINK_PREFIX + [kind, ...named].join("/") + deepLinkQuery(fields);
}

/** Links stand in markdown, where a parenthesis would end them. */
export function encodeSegment(segment: string): string {
  return encodeURIComponent(segment).replaceAll("(", "%28").replaceAll(")", "%29");
}

export function deepLinkQuery(fields: QueryFields): string {
  const given = Object.entries(fields).filter(([, value]) => value || value === 0);
  const query = new URLSearchParams(given.map(([key, value]) => [key, String(value)])).toString();
  return query && `?${query}`;
}

export function lineFragment({ line, endLine }: Lines): string {
  if (!Number.isSafeInteger(line) || Number(line) < 1) return "";
  const isRange = Number.isSafeInteger(endLine) && Number(endLine) > Number(line);
  return isRange ? `#L${line}-L${endLine}` : `#L${line}`;
}

export function joinOrigin(base: string, path: string): string {
  return base.replace(/\/$/, "") + path;
}

/** In-app links without their origin. */
export const deepLinkPath = {
  app: (appId: string, { view }: Texts<"view"> = {}) => buildDeepLinkPath("app", [appId], { view }),
  store: (itemId?: MaybeText) => buildDeepLinkPath("store", [itemId]),
  automation: (id: string) => buildDeepLinkPath("automation", [id]),
  skill: (id: string) => buildDeepLinkPath("skill", [id]),
  thread: (id: string) => buildDeepLinkPath("thread", [id]),
  message: (id: string) => buildDeepLinkPath("message", [id]),
  secretCollection: (id: string) => buildDeepLinkPath("secret-collection", [id]),
  secret: (id: string) => buildDeepLinkPath("secret", [id]),
  file: (containerId: string, path: string, options: Texts<"kind"> & Lines = {}) =>
    buildDeepLinkPath("file", [containerId, ...path.split("/")], { kind: options.kind }) +
    lineFragment(options),
  desktop: (computerId: string, { space, sessionId }: Texts<"space" | "sessionId"> = {}) =>
    buildDeepLinkPath("desktop", [computerId], { space, sessionId }),
  browserTab: (browserTabId: string, { url, computer }: Texts<"url" | "computer"> = {}) =>
    buildDeepLinkPath("browser-tab", [browserTabId], { url, computer }),
  terminal: (sessionId: string, { computer }: Texts<"computer"> = {}) =>
    buildDeepLinkPath("terminal", [sessionId], { computer }),
  tab: (tabType: string, tabId: string, options: Texts<TabLinkField> = {}) =>
    buildDeepLinkPath("tab", [tabType, tabId], {
      browserTabId: options.browserTabId,
      url: options.url,
      appId: options.appId,
      threadId: options.threadId,
      container: options.containerId,
      path: options.path,
      sessionId: options.sessionId,
      computer: options.computerId,
    }),
  settings: (section?: MaybeText) => buildDeepLinkPath("settings", [section]),
  customize: (section?: MaybeText) => buildDeepLinkPath("customize", [section]),
  newThread: ({ prompt }: Texts<"prompt"> = {}) => buildDeepLinkPath("new", [], { prompt }),
};

type Paths = typeof deepLinkPath;

/** The same links, whole: each takes the origin first. */
export const deepLinkUrl = Object.fromEntries(
  Object.entries(deepLinkPath).map(([name, pathOf]) => [
    name,
    (base: string, ...inputs: unknown[]) => joinOrigin(base, Reflect.apply(pathOf, null, inputs)),
  ]),
) as { [Name in keyof Paths]: (base: string, ...inputs: Parameters<Paths[Name]>) => string };
