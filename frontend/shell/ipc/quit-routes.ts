import type { Shell } from "../shell.ts";

/** What pages say of the question before quitting. An answer counts also when nobody has asked. */
export function registerQuitIpc({ calls, host, quitConfirmation }: Shell) {
  calls.on("quit:request", ({ sender }) => quitConfirmation.confirmQuit(host.windows.of(sender)));
  calls.on("quit:show-ack", () => quitConfirmation.noteShown());
  calls.on("quit:cancel", () => quitConfirmation.cancel());
  calls.on("quit:close-window", ({ sender }) => {
    quitConfirmation.reset();
    host.windows.of(sender)?.close();
  });
  calls.on("quit:quit-app", () => quitConfirmation.agree());
}
