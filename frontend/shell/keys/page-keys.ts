import type { KeyPress, TypedKey, WebContents } from "#platform/desktop/contract.ts";
import { listOf } from "#shared/json.ts";
import type { ForwardedShortcut, HeldShortcutSession } from "#shared/types/shell-shortcuts.ts";
import { toggleDevTools, togglePageTools } from "../menus/application-menu.ts";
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
  host.keys.setState({
    isProd: environment.tovaneEnv === "prod",
    isMac: environment.platform === "darwin",
  });

  host.keys.on((page, key, { action = "", keepsNext }) => {
    if (action === "devtools") return toggleDevTools(shell);
    const shellWindow = registry.fromWebContents(page);
    if (!shellWindow) return;
    const [name, heldChord] = action.split(" ");
    if (name === "kept") return shellWindow.typedKeys.keep(page, key);
    if (name === "returned") return shellWindow.typedKeys.takeBack(page, key);
    if (name === "next") return shellWindow.typedKeys.ask(page);
    if (name === "soon") return shellWindow.typedKeys.ask(page, false);
    if (name === "intruded") return shellWindow.typedKeys.noteIntruder(page);
    if (name === "left") return shellWindow.typedKeys.noteLeft(page);
    if (name === "pressed") return shellWindow.typedKeys.notePress(page);
    if (name === "list") return shellWindow.browserTabs.tellListKey(page, key.key);
    if (keepsNext) shellWindow.typedKeys.lend(page);
    if (name === "forward") return forward(shellWindow, page, key);
    if (name === "focus-omnibox") return leadToAddress(shellWindow, page, key);
    if (name === "hold" && heldChord) return hold(shellWindow, page, key, heldChord);
    if (name === "release") return release(shellWindow, key);
    pageActions[action]?.(page, shellWindow);
  });

  calls.registerWindowIpcOneWay("focus:awaitLent", ({ typedKeys }) => typedKeys.noteClient(true));
  calls.registerWindowIpcOneWay<ForwardedShortcut>(
    "focus:borrow",
    ({ focusReconciler, typedKeys }, _, key) => {
      if (key && !typedKeys.awaitsClient(key)) return;
      // Whatever the key opens in the client could else not be typed into.
      focusReconciler.lendToClient();
      if (key) typedKeys.sendShortcut(key);
    },
  );
  calls.registerWindowIpcOneWay<{ key: TypedKey; isBack: boolean }>(
    "keys:keep",
    ({ typedKeys }, { sender }, kept) => {
      if (kept?.isBack) typedKeys.takeBack(sender, kept.key);
      else if (kept) typedKeys.keep(sender, kept.key);
    },
  );
  calls.registerWindowIpcOneWay<boolean>("keys:ask", ({ typedKeys }, { sender }, isReady) =>
    typedKeys.ask(sender, isReady),
  );
  calls.registerWindowIpcOneWay<boolean>("keys:settle", ({ typedKeys }, _, isSettled) =>
    isSettled ? typedKeys.letGo() : typedKeys.hold(),
  );
  calls.registerWindowIpcOneWay("keys:drop", ({ typedKeys }) => typedKeys.drop());
  calls.registerWindowIpcOneWay<boolean>("keys:press", ({ typedKeys }, { sender }, isInField) =>
    typedKeys.notePlace(sender, isInField === true),
  );
  calls.registerWindowIpcOneWay("keys:leave", ({ typedKeys }, { sender }) =>
    typedKeys.noteLeft(sender),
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
  "navigate-back": (page, { browserTabs }) => browserTabs.lead(page, "back"),
  "navigate-forward": (page, { browserTabs }) => browserTabs.lead(page, "forward"),
  "exit-html-fullscreen": (page) =>
    void page.executeJavaScript("document.exitFullscreen()").catch(() => {}),
  "toggle-devtools": togglePageTools,
};

function forward(shellWindow: ShellWindow, page: WebContents, key: KeyPress) {
  const pressed = describe(shellWindow, page, key);
  const isInClient = pressed.sourceSurface === "shell-iframe";
  if (isInClient) shellWindow.window.page.send("shortcut:forward", pressed);
  else shellWindow.typedKeys.announce(page, pressed);
}

function leadToAddress(shellWindow: ShellWindow, page: WebContents, key: KeyPress) {
  const pressed = describe(shellWindow, page, key);
  shellWindow.typedKeys.announce(page, { ...pressed, isForAddress: true });
}

function hold(shellWindow: ShellWindow, page: WebContents, key: KeyPress, chord: string) {
  const session = shellWindow.keys.sessionOf(chord);
  if (!session) return;
  shellWindow.focusReconciler.lendToClient();
  shellWindow.heldKeys.trigger(session.id, chord, describe(shellWindow, page, key));
}

function release({ heldKeys, window }: ShellWindow, { isMainFrame, ...key }: KeyPress) {
  const { meta: command, control, alt: option, shift } = key;
  // The client heard of the key that went down in its frame.
  if (!isMainFrame) window.page.send("shortcut:modifiers", { command, control, option, shift });
  heldKeys.release(key.key.toLowerCase());
}

function describe(
  { browserTabs, keys }: ShellWindow,
  page: WebContents,
  { isMainFrame, isEditable, isRichText, ...pressed }: KeyPress,
): ForwardedShortcut {
  const surface = keys.surfaceOf(page) ?? "client";
  const isFrame = surface === "client" && !isMainFrame;
  return {
    ...pressed,
    isEditable: isEditable && surface === "browser",
    sourceSurface: isFrame ? "shell-iframe" : sources[surface],
    browserTabId: browserTabs.tabIdOf(page) ?? null,
  };
}
