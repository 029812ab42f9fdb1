// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";
import { startBrowser } from "../testing.ts";
import { ExtensionShortcuts } from "./extension-shortcuts.ts";

test("keys of extensions act in text fields too, not in incognito pages, and leave the program its own", async () => {
  const { browser, runtime } = startBrowser();
  const { shortcut } = runtime;
  const fired: unknown[] = [];
  // Records the commands that would go to the shell.
  const bridge = { fireExtensionCommand: (command: object) => void fired.push(command) };
  onTestFinished(new ExtensionShortcuts(runtime, browser, bridge).start());
  // Commands are named after their keys, so the list of fired ones shows which key led where. An
  // empty key makes a command without a shortcut.
  const install = (extensionId: string, ...shortcuts: string[]) => ({
    browserExtensionId: extensionId,
    extensionId,
    title: extensionId,
    hasPopup: true,
    commands: shortcuts.map((key) => ({ name: `press ${key}`, description: "", shortcut: key })),
  });
  // Both extensions want Alt+Shift+S, and the first in the list is expected to get it.
  browser.setExtensionActions([
    install("shelf", "Alt+Shift+S", "Ctrl+Shift+Up", "Ctrl+T", ""),
    install("other", "Alt+Shift+S"),
  ]);
  const browserTabId = await browser.openUrl({ url: "https://a.test/" });
  // The program has Ctrl+T itself, so the command of shelf must not run. The exact list of fired
  // commands below confirms it.
  expect(shortcut.dispatchShortcut("ctrl+t", false)).toBe(false);
  shortcut.dispatchShortcut("alt+shift+s", true);
  // The manifest says Up, while the pressed key is called arrowup; keyOf translates between them.
  shortcut.dispatchShortcut("ctrl+shift+arrowup", false);
  expect(fired).toEqual([
    { extensionId: "shelf", command: "press Alt+Shift+S", browserTabId },
    { extensionId: "shelf", command: "press Ctrl+Shift+Up", browserTabId },
  ]);

  await browser.openUrl({ url: "https://b.test/", incognito: true });
  // The handler answers false beside an incognito page, so the key counts as not handled.
  expect(shortcut.dispatchShortcut("alt+shift+s", false)).toBe(false);
  // An empty list disposes the scopes of before, and their keys go with them.
  browser.setExtensionActions([]);
  expect(shortcut.registeredKeys).not.toContain("alt+shift+s");
});
