/*
 * Passes what pages report about quitting on to the quit confirmation, along with the window found
 * from the sender. It also reports by itself when a window navigates or closes, as its page may
 * then no longer answer.
 */
import type { Shell } from "../shell.ts";

/** What pages say of the question before quitting. An answer counts also when nobody has asked. */
export function registerQuitIpc(shell: Shell) {
  const { calls, host, quitConfirmation, registry } = shell;
  calls.on("quit:request", ({ sender }) => quitConfirmation.confirmQuit(host.windows.of(sender)));
  calls.on("quit:show-ack", ({ sender }) => quitConfirmation.noteHeard(host.windows.of(sender)));
  calls.on("quit:drawn", ({ sender }) => quitConfirmation.noteDrawn(host.windows.of(sender)));
  calls.on("quit:cancel", () => quitConfirmation.cancel());
  calls.on("quit:close-window", ({ sender }) => host.windows.of(sender)?.close());
  calls.on("quit:quit-app", () => quitConfirmation.agree());
  // Without a user id only the asking window is examined; with one, all windows of that account
  // are, the asking one only if it belongs to it.
  calls.registerWindowIpc<string>("quit:listLosses", (window, _, userId) => {
    if (!userId) return quitConfirmation.listLosses([window]);
    const accounts = shell.getAccountsRegistry();
    const windows = registry.getAll().filter(({ id }) => accounts.getUserForWindow(id) === userId);
    return quitConfirmation.listLosses(windows);
  });
  // Both events count as the page having left.
  registry.onCreated(({ shellWindow: { window } }) => {
    window.page.on("did-navigate", () => quitConfirmation.noteLeft(window));
    window.on("closed", () => quitConfirmation.noteLeft(window));
  });
}
