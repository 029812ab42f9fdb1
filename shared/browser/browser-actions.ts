/** The groups of operations that an engine can offer. */
export const BROWSER_CAPABILITIES = [
  "lifecycle",
  "navigation",
  "page",
  "capture",
  "files",
  "observe",
  "host",
  "live",
  "profile",
  "proxy",
  "adblock",
  "extensions",
] as const;

export type BrowserCapability = (typeof BROWSER_CAPABILITIES)[number];

export interface BrowserAction {
  name: string;
  /** Windows, tabs and sessions are the program's; the service reaches them without a page. */
  owner: "product" | "engine";
  requires: BrowserCapability[];
}

const product = (...names: string[]): BrowserAction[] =>
  names.map((name) => ({ name, owner: "product", requires: [] }));

const engine = (requires: BrowserCapability[], ...names: string[]): BrowserAction[] =>
  names.map((name) => ({ name, owner: "engine", requires }));

/** All that the tool "browser" can be asked for, by the names that calls show. */
export const BROWSER_ACTIONS: ReadonlyMap<string, BrowserAction> = new Map(
  [
    ...engine(["navigation"], "nav", "back", "forward", "reload"),
    ...engine(["page"], "snapshot", "click", "type", "select", "fill_form", "check", "uncheck"),
    ...engine(["page"], "hover", "drag", "upload", "key", "scroll", "eval"),
    ...engine(["page"], "content", "dom", "extract", "find", "options"),
    ...engine(["lifecycle"], "wait", "status"),
    ...engine(["capture"], "screenshot", "pdf"),
    ...engine(["observe"], "console", "network"),
    ...engine(["host"], "dialog"),
    ...engine(["files"], "download"),
    ...product("open", "close", "list", "live", "sessions"),
    ...product("tab_open", "tab_close", "tab_focus", "tab_move"),
    ...product("window_open", "window_close", "window_focus", "window_place"),
  ].map((action) => [action.name, action]),
);

const challengeGated: ReadonlySet<string> = new Set([
  "snapshot",
  "screenshot",
  "eval",
  "pdf",
  "click",
  "type",
  "fill_form",
  "check",
  "uncheck",
  "hover",
  "drag",
  "select",
  "upload",
  "key",
  "scroll",
  "content",
  "dom",
  "extract",
  "find",
  "options",
  "console",
  "network",
]);

/** Whether the action makes no sense while the site still checks who visits it. */
export function isChallengeGatedAction(action: string): boolean {
  return challengeGated.has(action);
}
