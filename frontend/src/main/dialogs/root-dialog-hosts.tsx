import { JsDialogHost, QuitDialogHost } from "./shell-dialog-hosts.tsx";
import {
  AppUninstallConfirmHost,
  FileTrackingPromptHost,
  ReleaseNotesHost,
  TabCloseConfirmHost,
} from "./store-dialog-hosts.tsx";

/** The dialogs that work on every screen, the gates and the error screen of a route included. */
export function RootDialogHosts() {
  return (
    <>
      <QuitDialogHost />
      <TabCloseConfirmHost />
      <JsDialogHost />
      <FileTrackingPromptHost />
      <AppUninstallConfirmHost />
      <ReleaseNotesHost />
    </>
  );
}
