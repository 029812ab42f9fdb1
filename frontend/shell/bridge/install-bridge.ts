import type { BridgeScope } from "#platform/desktop/contract.ts";
import type { ComputerBridge } from "#shared/types/daemon.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import { createAmbientApi } from "./ambient-api.ts";
import { createBrowserApi, createSiteInfoApi } from "./browser-api.ts";
import { request, subscribe } from "./calls.ts";
import { createFocusApi } from "./focus-api.ts";
import { createMenuApi, createShortcutApi } from "./menu-api.ts";
import { createOpenFromOSSubscription } from "./open-from-os.ts";
import { createQuitApi } from "./quit-api.ts";
import { createSystemApi } from "./system-api.ts";
import { createUpdateApi } from "./update-api.ts";
import { createViewApis } from "./view-apis.ts";
import { createWindowApi, type InitialValues } from "./window-api.ts";

/** What only the shell's process knows. */
export interface ShellFacts {
  platform: string;
  build: number;
  daemonLaunched: boolean;
  /** Null unless the program was started under one. */
  profileName: string | null;
  hasAmbientWindow: boolean;
}

/**
 * Gives a page its only road to the shell. The page gets values and functions, never the transport, and
 * only the families that the shell serves: it goes without the feature of a missing one.
 */
export function installBridge({ transport, expose, pathForFile }: BridgeScope, facts: ShellFacts) {
  // This holds up the page for some milliseconds; whatever can wait is a request.
  const [windowId, appearance, spaceId, tabsFrom] = transport.requestSync([
    "window:getIdSync",
    "window:getAppearanceSync",
    "window:getInitialSpaceSync",
    "window:getTabsFromSync",
  ]);
  const initial = { windowId, appearance, spaceId, tabsFrom } as InitialValues;
  const onOpenFromOS = createOpenFromOSSubscription(transport);
  const { quit, close } = createQuitApi(transport);

  expose("tovane", {
    platform: facts.platform,
    build: facts.build,
    daemonLaunched: facts.daemonLaunched,
    e2e: {
      profileName: facts.profileName,
      heartbeat: () => transport.message("e2e:heartbeat"),
    },
    windowAppearance: initial.appearance,
    ...createWindowApi(transport, initial, close),
    ...createSystemApi(transport, pathForFile),
    ...createShortcutApi(transport),
    browser: createBrowserApi(transport),
    siteInfo: createSiteInfoApi(transport),
    extensions: {
      probeOnePasswordNudge: () => request(transport, "onepassword:probe-nudge"),
    },
    focus: createFocusApi(transport),
    quit,
    update: createUpdateApi(transport),
    ...createViewApis(transport),
    ...(facts.hasAmbientWindow && { ambient: createAmbientApi(transport) }),
    menu: createMenuApi(transport),
    onOpenFromOS,
  } satisfies ShellBridge);
  expose("tovaneComputer", {
    send: (call) => transport.message("computer:send", call),
    onMessage: (callback) => subscribe(transport, "computer:message", callback),
    openFile: (path) => transport.requestFile("computer:openFile", path),
  } satisfies ComputerBridge);
}
