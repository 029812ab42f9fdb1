/*
 * Draws the import dialog from the browserImport store and turns each action of the panel into a
 * call on that store. The panel's content is derived anew from the store whenever observed state
 * changes, so carryOut returns nothing to the panel. The dialog is open for as long as it is
 * mounted.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { importPanelProps } from "#shared/runtime/browser/import/import-panel-props.ts";
import type { BrowserImportAction } from "#shared/types/browser-import-panel.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

export const BrowserImportDialog = observer(function BrowserImportDialog() {
  const { browserImport } = runtime;
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.BrowserImport}
      contentProps={importPanelProps(browserImport)}
      maxWidth={520}
      onAction={(action) => void carryOut(action as BrowserImportAction)}
      onOpenChange={() => browserImport.dismiss()}
    />
  );
});

async function carryOut(action: BrowserImportAction): Promise<void> {
  const { browserImport } = runtime;
  switch (action.type) {
    case "close":
      return browserImport.dismiss();
    case "detect":
      return browserImport.detect();
    case "scan":
      return browserImport.scan();
    case "import":
      return browserImport.runImport();
    case "reset":
      return browserImport.startAnew();
    case "select-browser":
      return browserImport.selectBrowser(action.value);
    case "select-profile":
      return browserImport.selectProfile(action.value);
    case "toggle-data-type":
      return browserImport.toggleDataType(action.value);
    case "set-master-password":
      // An emptied field reaches the store as null, so there is one value for "no password".
      return browserImport.setMasterPassword(action.value || null);
    case "choose-csv":
      return choosePasswordsFile();
  }
}

async function choosePasswordsFile(): Promise<void> {
  // Without the desktop bridge, or without its file dialog, the chain gives undefined and no
  // dialog appears.
  const chosen = await window.tovane?.dialog?.openFile?.({
    title: t`Select passwords CSV`,
    filters: [{ name: t`CSV files`, extensions: ["csv"] }],
  });
  // A choice that did not succeed changes nothing, so a path chosen earlier stays.
  if (chosen?.success) runtime.browserImport.setPasswordsCsvPath(chosen.path);
}
