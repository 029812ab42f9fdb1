import type { KeyPress, WebContents } from "#platform/desktop/contract.ts";
import { listOf } from "#shared/json.ts";
import type { ForwardedShortcut, HeldShortcutSession } from "#shared/types/shell-shortcuts.ts";
import type { TypedKey } from "#shared/types/typed-keys.ts";
import { toggleDevTools, togglePageTools } from "../menus/application-menu.ts";
import { TYPED_KEYS_CHANNEL } from "../overlay/panel-keyboard.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { decideKey, type KeySurface } from "./key-rule.ts";

const sources: Record<KeySurface, string> = {
  client: "shell",
  panels: "overlay-host",
  app: "app-view",
  browser: "browser-view",
};

/** Carries out what the rule has decided, and has each window's client name its keys. */
export function registerPageKeys(shell: Shell) {
  const { calls, environment, host, registry } = shell;
  host.keys.setRule(decideKey);
  host.keys.setState({ isProd: environment.tovaneEnv === "prod" });

  host.keys.on((page, key, { action = "" }) => {
    if (action === "devtools") return toggleDevTools(shell);
    const shellWindow = registry.fromWebContents(page);
    if (!shellWindow) return;
    const [name, heldChord] = action.split(" ");
    if (name === "kept") return passOn(shellWindow, key);
    if (name === "left") return shellWindow.forwardedKeys.noteLeft();
    if (name === "list") return shellWindow.browserTabs.tellListKey(page, key.key);
    if (name === "forward") return forward(shellWindow, page, key);
    if (name === "focus-omnibox") return leadToAddress(shellWindow, page, key);
    if (name === "hold" && heldChord) return hold(shellWindow, page, key, heldChord);
    if (name === "release") return shellWindow.heldKeys.release(key.key.toLowerCase());
    pageActions[action]?.(page, shellWindow);
  });

  calls.registerWindowIpcOneWay<ForwardedShortcut>(
    "focus:borrow",
    ({ focusReconciler, forwardedKeys }, _, key) => {
      // Whatever the key opens in the client could else not be typed into.
      focusReconciler.lendToClient();
      if (key) forwardedKeys.send(key);
    },
  );
  calls.registerWindowIpcOneWay<string[]>("shortcut:sync-keys", ({ keys }, _, chords) =>
    keys.setChords(listOf(chords).map(String)),
  );
  calls.registerWindowIpcOneWay<HeldShortcutSession[]>(
    "shortcut:sync-held-sessions",
    ({ keys }, _, sessions) => keys.setHeldSessions(sessions ?? []),
  );
}

/** What a browser does for its pages. */
const pageActions: Record<string, (page: WebContents, shellWindow: ShellWindow) => void> = {
  "navigate-back": (page) => page.canGoBack() && page.goBack(),
  "navigate-forward": (page) => page.canGoForward() && page.goForward(),
  "exit-html-fullscreen": (page) =>
    void page.executeJavaScript("document.exitFullscreen()").catch(() => {}),
  "toggle-devtools": togglePageTools,
};

function forward(shellWindow: ShellWindow, page: WebContents, key: KeyPress) {
  const pressed = describe(shellWindow, page, key);
  const isInClient = pressed.sourceSurface === "shell-iframe";
  if (isInClient) shellWindow.window.page.send("shortcut:forward", pressed);
  else announce(shellWindow, pressed);
}

function leadToAddress(shellWindow: ShellWindow, page: WebContents, key: KeyPress) {
  const pressed = describe(shellWindow, page, key);
  announce(shellWindow, { ...pressed, isForAddress: true });
}

function announce({ focusReconciler, forwardedKeys }: ShellWindow, key: ForwardedShortcut) {
  focusReconciler.promiseToClient();
  forwardedKeys.announce(key);
}

/** What is typed right after a key belongs to what that opens. */
function passOn({ window }: ShellWindow, { key, code, shift: shiftKey, time = 0 }: KeyPress) {
  const typed: TypedKey[] = [{ key, code, shiftKey, time }];
  window.page.send(TYPED_KEYS_CHANNEL, typed);
}

function hold(shellWindow: ShellWindow, page: WebContents, key: KeyPress, chord: string) {
  const session = shellWindow.keys.sessionOf(chord);
  if (!session) return;
  shellWindow.focusReconciler.lendToClient();
  shellWindow.heldKeys.trigger(session.id, chord, describe(shellWindow, page, key));
}

function describe(
  { browserTabs, keys }: ShellWindow,
  page: WebContents,
  { isMainFrame, isEditable, ...pressed }: KeyPress,
): ForwardedShortcut {
  const surface = keys.surfaceOf(page) ?? "client";
  const tabs = [...browserTabs.views].filter(([, view]) => view.page === page);
  const isFrame = surface === "client" && !isMainFrame;
  return {
    ...pressed,
    isEditable: isEditable && surface === "browser",
    sourceSurface: isFrame ? "shell-iframe" : sources[surface],
    browserTabId: tabs[0]?.[0] ?? null,
  };
}
