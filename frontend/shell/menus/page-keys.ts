import type { KeyRule, WebContents } from "#platform/desktop/contract.ts";
import { listOf } from "#shared/json.ts";
import type { ForwardedShortcut } from "#shared/types/shell-shortcuts.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { toggleDevTools, togglePageTools } from "./application-menu.ts";

/** Decides about the keys that are for the program, whatever page has the keyboard. */
export function registerPageKeys(shell: Shell) {
  const { calls, host, environment, registry } = shell;
  const { keys } = host;
  const isProd = environment.tovaneEnv === "prod";
  keys.setRule(decideKey);
  keys.setState({ isProd });

  /** From which view each window's page has got the keyboard, with a key. */
  const givers = new WeakMap<ShellWindow, WebContents>();

  keys.on((page, key, { action }) => {
    if (action === "devtools") toggleDevTools(shell);
    if (action === "view-devtools") togglePageTools(page);
    if (action !== "forward") return;
    const { isMainFrame, ...pressed } = key;
    const shortcut: ForwardedShortcut = {
      ...pressed,
      isEditable: false,
      sourceSurface: isMainFrame ? "app-view" : "shell-iframe",
      browserTabId: null,
    };
    const shellWindow = registry.fromWebContents(page);
    if (!shellWindow) return;
    const ownPage = shellWindow.window.page;
    if (isMainFrame) {
      // Whatever the key opens there could not be typed into.
      ownPage.focus();
      givers.set(shellWindow, page);
    }
    ownPage.send("shortcut:forward", shortcut);
  });
  calls.registerWindowIpcOneWay("shortcut:return-keyboard", (shellWindow) => {
    const giver = givers.get(shellWindow);
    givers.delete(shellWindow);
    const { appTabs, window } = shellWindow;
    if (giver && window.page.isFocused() && appTabs.isOnScreen(giver)) giver.focus();
  });

  const chordsOf = new WeakMap<WebContents, readonly unknown[]>();
  calls.on("shortcut:sync-keys", ({ sender }, synced) => {
    chordsOf.set(sender, listOf(synced));
    const all = registry.getAll().flatMap(({ window }) => chordsOf.get(window.page) ?? []);
    // Without a change no page needs a new rule, and no others are taken from one.
    const taken = /^((ctrl|meta)\+(?!alt)|alt\+|(shift\+)?f\d+$)/;
    const chords = [...new Set(all)].filter((chord) => taken.test(String(chord)));
    keys.setState({ isProd, chords: chords.sort() });
  });
}

/** For a page of the program, whose own document hears its keys itself. */
export function leaveKeysTo({ host }: Shell, page: WebContents) {
  host.keys.setPageState(page, { isOwnPage: true });
}

/** It runs in the pages, from its text alone. */
const decideKey: KeyRule = (press, { isProd, isOwnPage, isApp, chords }) => {
  const { type, key, code, meta, control, alt, shift, isMainFrame } = press;
  const pass = { prevent: false };
  if (type === "keyUp") return pass;

  const hasCommand = meta || control;
  if (hasCommand && shift && !alt && (code === "Backquote" || key === "`" || key === "~")) {
    return { prevent: true, action: "devtools" };
  }
  const held = [meta && "meta+", control && "ctrl+", alt && "alt+", shift && "shift+"];
  const modifiers = held.filter(Boolean).join("");
  const isForDevTools =
    key === "F12" ||
    code === "F12" ||
    (code === "KeyI" && /^(meta\+alt|meta\+shift|ctrl\+shift)\+$/.test(modifiers));
  if (isApp && isForDevTools) return { prevent: true, action: "view-devtools" };
  if (isProd && isForDevTools) return { prevent: true };

  if (isMainFrame && isOwnPage) return pass;
  // A frame in that document hands on others itself.
  const isChord = hasCommand ? !alt : !isOwnPage && (alt || /^F\d+$/.test(key));
  if (!isChord) return pass;
  // What a document does itself: editing, and saving what was typed there.
  if (!alt && !shift && /^([acvxzs]|backspace|delete|arrowleft|arrowright)$/i.test(key))
    return pass;
  const signs: Record<string, string> = { "{": "[", "}": "]", "?": "/", " ": "space" };
  const placed = key > "\x7f" ? /^Key([A-Z])$/.exec(code)?.[1] : undefined;
  const chord = modifiers + (signs[key] ?? placed ?? key).toLowerCase();
  const isForProgram = Array.isArray(chords) && chords.includes(chord);
  return isForProgram ? { prevent: true, action: "forward" } : pass;
};
