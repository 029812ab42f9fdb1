/*
 * Draws the install dialog for as long as the tab's browser has an installation to ask about, and
 * gives the answer back to that browser.
 */
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { ExtensionInstallDialog } from "./extension-install-dialog.tsx";

/** Asks about the extension that the user has chosen in the store. */
export const ExtensionInstallPrompt = observer(function ExtensionInstallPrompt({
  tab: { browser },
}: {
  tab: BrowserTab;
}) {
  const { extensionInstallState: state } = browser;
  if (!state) return null;
  // Keyed by the extension, so that another one gets a fresh dialog.
  return (
    <ExtensionInstallDialog
      key={state.extensionId}
      state={state}
      onConfirm={() => browser.confirmExtensionInstall()}
      onCancel={() => browser.cancelExtensionInstall()}
    />
  );
});
