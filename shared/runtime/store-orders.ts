/*
 * Holds the orders in which the runtime's stores are started and closed, and lets the compiler
 * check that they are complete. Both lists pass through orderOfStores, which returns them
 * unchanged at run time and does its work in types. A store name that is neither listed nor left
 * out, or that is listed twice, stops the build. The sequence itself is not checked, so moving a
 * name compiles whatever depends on it.
 */
import type { StoreName } from "./runtime-stores.ts";

/** Stores that hold nothing open, and the database, whose engine is reset last. */
type NothingToClose =
  | "api"
  | "authFlow"
  | "broadcast"
  | "db"
  | "files"
  | "findOverlay"
  | "instant"
  | "mux"
  | "server"
  | "toast"
  | "toolExecutor";

/** Stores that `init` awaits before the others, or that start when they are first used. */
type StartedElsewhere =
  | NothingToClose
  | "accounts"
  | "connections"
  | "debug"
  | "devTools"
  | "search"
  | "session"
  | "terminalSessionCache"
  | "vault";

/**
 * A new store has to be added here or to StartedElsewhere, and likewise to closeOrder or
 * NothingToClose.
 */
export const initOrder = orderOfStores<StartedElsewhere>()([
  "syncStatus",
  "space",
  "drive",
  "fs",
  "thread",
  "settings",
  "customize",
  "panes",
  "frame",
  "actions",
  "mentions",
  "accountGate",
  "wallpaperGate",
  "browser",
  "browserHistory",
  "bookmarks",
  "defaultBrowser",
  "recents",
  "userPreferences",
  "announcements",
  "incognito",
  "modelPreferences",
  "urlIntake",
  "externalAuth",
  "assetCache",
  "sync",
  "locale",
  "theme",
  "agentContext",
  "location",
  "health",
  "computer",
  "toolMux",
  "currentDeviceState",
  "memoryPressure",
  "tabs",
  "windows",
  "recentlyClosed",
  "homeScreen",
  "computerSettings",
  "apps",
  "agents",
  "audio",
  "liveSession",
  "terminal",
  "apiKeys",
  "security",
  "storages",
  "spaceSettings",
  "databases",
  "databaseCredentials",
  "automations",
  "ambient",
  "support",
  "unsent",
  "send",
  "preview",
  "hoverPreview",
  "shell",
  "onboarding",
  "notification",
  "unread",
  "passwordFill",
  "browserChallenge",
  "omnibox",
  "browserImport",
  "updates",
  "membership",
]);

/**
 * Not the plain reverse of initOrder. It also names stores that are started elsewhere but still
 * need closing, such as "vault" and "session".
 */
export const closeOrder = orderOfStores<NothingToClose>()([
  "devTools",
  "terminalSessionCache",
  "preview",
  "hoverPreview",
  "shell",
  "onboarding",
  "wallpaperGate",
  "notification",
  "updates",
  "membership",
  "send",
  "unsent",
  "support",
  "ambient",
  "automations",
  "databaseCredentials",
  "databases",
  "spaceSettings",
  "storages",
  "vault",
  "security",
  "apiKeys",
  "connections",
  "apps",
  "agents",
  "terminal",
  "toolMux",
  "computerSettings",
  "audio",
  "liveSession",
  "accountGate",
  "actions",
  "search",
  "mentions",
  "frame",
  "panes",
  "settings",
  "customize",
  "homeScreen",
  "omnibox",
  "unread",
  "browser",
  "browserHistory",
  "bookmarks",
  "defaultBrowser",
  "recents",
  "announcements",
  "incognito",
  "modelPreferences",
  "userPreferences",
  "urlIntake",
  "externalAuth",
  "assetCache",
  "sync",
  "theme",
  "locale",
  "agentContext",
  "location",
  "health",
  "passwordFill",
  "browserChallenge",
  "browserImport",
  "tabs",
  "windows",
  "recentlyClosed",
  "memoryPressure",
  "currentDeviceState",
  "computer",
  "thread",
  "space",
  "fs",
  "drive",
  "syncStatus",
  "session",
  "accounts",
  "debug",
]);

/**
 * Checks an order while it compiles: each store stands in it once, but for those left out. The
 * error names the stores at fault.
 */
function orderOfStores<LeftOut extends StoreName>() {
  // A second function, because TypeScript cannot infer Order in a call that spells out LeftOut.
  // The const keeps the names as a tuple of literals; as a plain array of StoreName, nothing could
  // be found missing or repeated.
  return <const Order extends readonly StoreName[]>(
    order: Order & NoFault<Exclude<StoreName, Order[number] | LeftOut> | Repeated<Order>>,
  ): Order => order;
}

/**
 * With no fault this is unknown, which leaves Order as it is in the intersection. Otherwise the
 * list would need a fault property that an array lacks, and the error shows the names. The
 * brackets stop the conditional from distributing over never, which would yield never and refuse
 * each list.
 */
type NoFault<Fault extends StoreName> = [Fault] extends [never] ? unknown : { fault: Fault };

/**
 * Compares the first name with the rest, then goes on with the rest. For ["a", "b", "a"] it stops
 * at "a"; for ["a", "b"] it reaches the empty tuple and gives never.
 */
type Repeated<Order extends readonly StoreName[]> = Order extends readonly [
  infer First extends StoreName,
  ...infer Rest extends readonly StoreName[],
]
  ? First extends Rest[number]
    ? First
    : Repeated<Rest>
  : never;
