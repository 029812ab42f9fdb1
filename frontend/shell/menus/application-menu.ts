/*
 * Builds the application's menu from the shell's present state and hands it to the host as one
 * piece. Labels and visibility are fixed while it is built, so a change of state shows only after
 * `createMenu` has run again. The windows that entries act on are looked up at the click instead,
 * so an installed menu follows the focus. Entries for tabs send a channel name to the window's
 * page, while editing, windows and developer tools are handled in the shell.
 */
import type { MenuItem, WebContents } from "#platform/desktop/contract.ts";
import type { EditAction } from "#shared/types/browser-engine.ts";
import type { Shell } from "../shell.ts";
import { dispatchEditAction } from "./edit-actions.ts";

/**
 * The same object stands in several places of the menu, so nothing may change it in place.
 */
const separator: MenuItem = { type: "separator" };
const role = (name: string): MenuItem => ({ role: name });

/**
 * Installs the application's menu as it has to be now. Its entries for tabs and windows have no keys: those
 * belong to the page, which also knows what lies above its tabs.
 */
export function createMenu(shell: Shell) {
  shell.host.menus.setApplicationMenu([
    applicationEntries(shell),
    fileEntries(shell),
    editEntries(shell),
    viewEntries(shell),
    {
      label: "Window",
      items: [role("minimize"), role("zoom"), separator, role("front")],
    },
  ]);
}

function applicationEntries(shell: Shell): MenuItem {
  // `isDefault` and `hasAny` are read here, at building. The comparison with `false` is strict:
  // while `isDefault` holds anything else, such as null or undefined, the entry stays hidden.
  const { defaultBrowser, environment, signedInPages, quitConfirmation } = shell;
  const { appName } = environment;
  return {
    label: appName,
    items: [
      role("about"),
      {
        label: "Make Tovane default browser",
        visible: defaultBrowser.isDefault === false,
        click: () => void defaultBrowser.request(),
      },
      {
        label: "Import browser data…",
        visible: signedInPages.hasAny,
        click: () => sendMenuCommand(shell, "menu:importBrowserData"),
      },
      separator,
      separator,
      role("services"),
      separator,
      role("hide"),
      role("hideOthers"),
      role("unhide"),
      separator,
      {
        label: `Quit ${appName}`,
        accelerator: "CmdOrCtrl+Q",
        click: () => quitConfirmation.confirmQuit(),
      },
    ],
  };
}

function fileEntries(shell: Shell): MenuItem {
  // The channel has to be one that the page listens to, since the shell does nothing for these
  // entries itself.
  const command = (label: string, channel: string): MenuItem => ({
    label,
    click: () => sendMenuCommand(shell, channel),
  });
  return {
    label: "File",
    items: [
      { label: "New Window", click: () => void shell.openWindow() },
      command("New Tab", "menu:newTab"),
      command("New Incognito Tab", "menu:newIncognitoTab"),
      command("Close Tab", "menu:closeTab"),
      command("Reopen Closed Tab", "menu:reopenTab"),
      separator,
      {
        label: "Close Window",
        click() {
          // Asked for at the click, as the focus may have moved since the menu was built. Without
          // a focused window the entry does nothing.
          const window = shell.registry.getFocusedWindow();
          if (window) void shell.quitConfirmation.closeWindow(window);
        },
      },
    ],
  };
}

function editEntries(shell: Shell): MenuItem {
  // The action is also the name of the method that `dispatchEditAction` calls on the page that
  // owns the focus, so "selectAll" ends as `selectAll()` there.
  const edit = (label: string, accelerator: string, action: EditAction): MenuItem => ({
    label,
    accelerator,
    click() {
      const window = shell.registry.getFocusedOrFirst();
      if (window) dispatchEditAction(window, action);
    },
  });
  return {
    label: "Edit",
    items: [
      edit("Undo", "CmdOrCtrl+Z", "undo"),
      edit("Redo", "CmdOrCtrl+Shift+Z", "redo"),
      separator,
      edit("Cut", "CmdOrCtrl+X", "cut"),
      edit("Copy", "CmdOrCtrl+C", "copy"),
      edit("Paste", "CmdOrCtrl+V", "paste"),
      edit("Select All", "CmdOrCtrl+A", "selectAll"),
    ],
  };
}

function viewEntries(shell: Shell): MenuItem {
  const isMac = shell.environment.platform === "darwin";
  return {
    label: "View",
    items: [
      {
        label: "Toggle Chrome DevTools",
        accelerator: "CmdOrCtrl+Shift+`",
        click: () => toggleDevTools(shell),
      },
      separator,
      {
        label: "Toggle Full Screen",
        accelerator: isMac ? "Ctrl+Command+F" : "F11",
        click() {
          const window = shell.registry.getFocusedWindow();
          // Without a window the whole call is skipped, its argument included, so `isFullScreen`
          // is not reached on undefined.
          window?.setFullScreen(!window.isFullScreen());
        },
      },
    ],
  };
}

/** Of the program's own page: it can be inspected even when it shows nothing any more. */
export function toggleDevTools({ registry }: Shell) {
  const page = registry.getFocusedWindow()?.page;
  if (page) togglePageTools(page);
}

/**
 * Takes the page as an argument because `registerPageKeys` also calls it for the page in which a
 * key was pressed, which need not be a window's own.
 */
export function togglePageTools(page: WebContents) {
  if (page.isDevToolsOpened()) page.closeDevTools();
  else page.openDevTools({ mode: "detach" });
}

function sendMenuCommand({ registry }: Shell, channel: string) {
  // With no focused window the command is dropped, not kept for later.
  registry.getFocusedWindow()?.page.send(channel);
}
