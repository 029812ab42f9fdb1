/*
 * Turns key presses and application menu choices into calls on one WindowCommands instance, on the
 * region walk and on the runtime. Three builders return plain lists of bindings, which are then
 * registered as global shortcuts in one pass; the menu, the held tab switcher and the separate
 * followers of typing and modifiers are hooked up beside them. A handler that answers false leaves
 * its key to others, so many pass on what the command answered. What undoes each part is gathered
 * in one collection, and the single function returned takes the whole layer down before it is
 * installed anew, as after a change of language.
 */
import { t } from "@lingui/core/macro";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { isMacPlatform } from "#shared/runtime/ground/shortcuts/mac-platform.ts";
import type { ShortcutHandler } from "#shared/runtime/ground/shortcuts/shortcut-scopes.ts";
import type { ShortcutOptions } from "#shared/runtime/ground/shortcuts/shortcut-store.ts";
import { type Disposer, Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { TabType } from "#shared/types/tab-config.ts";
import {
  COMPOSER_SCOPE,
  OPEN_COMPOSER_ADD_EVENT,
  openEffortSwitcherEvent,
  openModelSwitcherEvent,
} from "../../composer/composer-scope.ts";
import { keepEarlyTyping } from "./early-typing.ts";
import { followAddressKey } from "./follow-address-key.ts";
import { followModifiers } from "./follow-modifiers.ts";
import { modifierHoldState } from "./modifier-hold-state.ts";
import { regionWalk } from "./region-walk.ts";
import { WindowCommands } from "./window-commands.ts";

/** A key without a name is not in the list of shortcuts. */
type Binding = [
  key: string,
  name: string | undefined,
  handler: ShortcutHandler,
  options?: ShortcutOptions,
];

/** Binds the keys of tabs and window, and the application menu's commands. Answers what unbinds them. */
export function installKeyboardLayer(runtime: AppRuntime): Disposer {
  const commands = new WindowCommands(runtime);
  // Names are translated and canOpenTab is asked while these lists are built, so both stay as they
  // are until the layer is installed again.
  const bindings = [
    ...tabShortcuts(commands, runtime),
    ...composerShortcuts(commands),
    ...windowShortcuts(commands, runtime),
  ];
  const disposers = new Disposers();
  // The name and the global flag come after the spread, so a binding's own options can't replace
  // them. The menu's list may hold undefined entries, which are handed on as they are.
  disposers.add(
    ...bindings.map(([key, name, handler, options]) =>
      runtime.shortcut.register(key, handler, { ...options, name, global: true }),
    ),
    ...followApplicationMenu(commands, runtime),
    holdTabSwitcher(runtime),
    followModifiers(modifierHoldState),
    keepEarlyTyping(runtime),
    followAddressKey(runtime),
    runtime.shortcut.actForViews(),
  );
  return () => disposers.dispose();
}

function tabShortcuts(commands: WindowCommands, runtime: AppRuntime): Binding[] {
  // Without a name the key stays out of the list of shortcuts but is still registered. Where no
  // terminal can be opened, mod+j still reaches openTerminal, which answers false.
  const ifOffered = (type: TabType, name: string) => (runtime.canOpenTab(type) ? name : undefined);
  // Ends at eight because mod+9 has a binding of its own below. When a position can't be selected,
  // selectTab answers false and the key is left to others.
  const numbered = [1, 2, 3, 4, 5, 6, 7, 8].map(
    (number): Binding => [
      `mod+${number}`,
      t`Tab ${number}`,
      () => commands.selectTab(number),
      { passthrough: true },
    ],
  );
  const closeTabAnywhere: Binding = ["ctrl+f4", t`Close tab`, () => commands.closeCurrentTab()];
  return [
    ["mod+w", t`Close tab`, () => commands.closeCurrentTab()],
    // A terminal keeps the other one for its shell.
    ...(isMacPlatform() ? [] : [closeTabAnywhere]),
    ["mod+shift+t", t`Reopen last closed (tab / pane / window)`, () => commands.reopenTab()],
    ["mod+shift+[", t`Previous tab`, () => commands.stepTab("prev"), { passthrough: true }],
    ["mod+shift+]", t`Next tab`, () => commands.stepTab("next"), { passthrough: true }],
    ["ctrl+tab", t`Next tab`, () => commands.stepTab("next"), { passthrough: true }],
    ["ctrl+shift+tab", t`Previous tab`, () => commands.stepTab("prev"), { passthrough: true }],
    ...numbered,
    ["mod+9", t`Last tab`, () => commands.selectTab(9), { passthrough: true }],
    ["escape", t`Clear tab selection`, () => commands.clearTabSelection()],
    ["mod+s", t`Save file`, () => commands.saveDirtyFileTab(), { priority: 500 }],
    ["mod+j", ifOffered("terminal", t`New terminal`), () => commands.openTerminal()],
    ["mod+l", ifOffered("browser", t`Open browser tab`), () => commands.openAddressBar()],
    ["mod+r", ifOffered("browser", t`Reload browser page`), () => commands.reloadPage()],
    ["f5", undefined, () => commands.reloadPage()],
    ["mod+d", ifOffered("browser", t`Bookmark this page`), () => commands.toggleBookmark()],
    [
      "mod+shift+b",
      ifOffered("browser", t`Toggle bookmarks bar`),
      () => commands.toggleBookmarksBar(),
    ],
  ];
}

function composerShortcuts(commands: WindowCommands): Binding[] {
  // The event carries no data; whoever listens on the window acts on it. The void drops the
  // boolean of dispatchEvent, so the handler itself answers nothing.
  const announce = (event: string) => () => void window.dispatchEvent(new Event(event));
  const inComposer = { scope: COMPOSER_SCOPE, priority: 2000 };
  // On a US keyboard @ is typed as Shift+2, so one press can be named by its character or by its
  // digit; the three spellings lead to the same event. The two switchers at the end are bound
  // without the composer's scope.
  return [
    ...["mod+@", "mod+shift+@", "mod+shift+2"].map(
      (key): Binding => [key, t`Add`, announce(OPEN_COMPOSER_ADD_EVENT), inComposer],
    ),
    ["mod+period", t`Cycle thread mode`, () => commands.cycleThreadMode(), inComposer],
    ["mod+shift+m", t`Switch model`, announce(openModelSwitcherEvent)],
    ["mod+shift+e", t`Thinking effort`, announce(openEffortSwitcherEvent)],
  ];
}

function windowShortcuts(commands: WindowCommands, { frame, panes }: AppRuntime): Binding[] {
  const walk = (side: 1 | -1) => () => {
    const hasMoved = regionWalk.step(side);
    // Looks at the focus after the step, so the order matters: the panes stay covered only if the
    // keyboard has landed inside what covers them. This runs even when the step found nowhere to
    // go.
    if (!document.activeElement?.closest("[data-covering]")) frame.uncoverPanes();
    return hasMoved;
  };
  const walkBack = () => {
    // Read before uncoverPanes, which may change it. An Escape that only puts away the sidebar
    // thus still answers true and isn't passed on to a later binding, such as the one that clears
    // the tab selection.
    const wasCovered = frame.overlaySidebar;
    frame.uncoverPanes();
    // Lets Escape lead to the message box although nobody walks, provided the chat waits for a
    // press and nothing has the focus. end stands first in the return below, so it runs even if
    // the sidebar alone would make the answer true.
    const isWaiting = panes.chat.waitsForPress && isFocusNowhere();
    return regionWalk.end(isWaiting) || wasCovered;
  };
  const bindings: Binding[] = [
    ["mod+e", t`Toggle sidebar`, () => frame.toggleSidebar()],
    ["mod+shift+n", t`New incognito tab`, () => commands.goIncognito(), { priority: 2000 }],
    ["f6", t`Next region`, walk(1)],
    ["shift+f6", t`Previous region`, walk(-1)],
    ["ctrl+f6", t`Next region, also from a terminal`, walk(1)],
    ["ctrl+shift+f6", t`Previous region, also from a terminal`, walk(-1)],
    // Before the thread's own Escape, which would refuse what the agent is asking.
    ["escape", undefined, walkBack, { priority: 3500 }],
  ];
  const windowOps = window.tovane?.windowOps;
  // A browser does these two itself.
  if (!windowOps) return bindings;
  return [
    ...bindings,
    ["mod+n", t`New window`, () => windowOps.newWindow()],
    ["mod+shift+w", t`Close window`, () => windowOps.closeFocused()],
  ];
}

function followApplicationMenu(
  commands: WindowCommands,
  { panes }: AppRuntime,
): (Disposer | undefined)[] {
  // Menu and hooks are all optional, so an entry is undefined where one is lacking. isCovered is
  // asked at the moment of the choice, not when the layer is installed.
  const menu = window.tovane?.menu;
  // The menu knows nothing of what covers the page.
  const unlessCovered = (act: () => unknown) => () => void (panes.isCovered || act());
  return [
    menu?.onCloseTab?.(unlessCovered(() => commands.closeCurrentTab())),
    menu?.onNewTab?.(unlessCovered(() => commands.openBlankPage())),
    menu?.onNewIncognitoTab?.(unlessCovered(() => commands.openBlankPage({ incognito: true }))),
    menu?.onReopenTab?.(unlessCovered(() => commands.reopenTab())),
    menu?.onPrevTab?.(unlessCovered(() => commands.stepTab("prev"))),
    menu?.onNextTab?.(unlessCovered(() => commands.stepTab("next"))),
    menu?.onToggleBookmark?.(unlessCovered(() => commands.toggleBookmark())),
    menu?.onToggleBookmarksBar?.(unlessCovered(() => commands.toggleBookmarksBar())),
    menu?.onImportBrowserData?.(unlessCovered(() => commands.importBrowserData())),
  ];
}

function holdTabSwitcher({ panes, shortcut, tabs }: AppRuntime): Disposer {
  const isMac = isMacPlatform();
  // The modifier is held while the other key is tapped, and letting it go makes the choice. Shift
  // isn't a release key, so on a Mac alt+tab, then alt+shift+tab goes one forward and one back,
  // and only releasing alt commits.
  return shortcut.registerHeldShortcut({
    id: "tab-switcher",
    triggerKeys: isMac ? ["alt+tab", "alt+shift+tab"] : ["ctrl+space", "ctrl+shift+space"],
    releaseKeys: [isMac ? "alt" : "control"],
    // While the panes are covered the focus of the switcher isn't moved. Otherwise the direction
    // comes from the chord's own text: "ctrl+shift+space" contains "shift" and gives "prev".
    onTrigger: ({ key }) =>
      panes.isCovered || tabs.cycleSwitcherFocus(key.includes("shift") ? "prev" : "next"),
    // Without a key the window has lost the keyboard, and nobody has chosen.
    onRelease: ({ releasedKey }) =>
      releasedKey ? tabs.commitSwitcherFocus() : tabs.cancelSwitcherFocus(),
  });
}
