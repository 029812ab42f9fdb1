/*
 * Turns the state of an extension's installation into the fields of a modal, and the user's answer
 * into one of two callbacks. It keeps no state and is open whenever it is mounted, so its owner
 * closes it by no longer drawing it.
 */
import type { ExtensionInstallState } from "#shared/runtime/browser/extensions/browser-extensions-layer.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../../../components/overlay/overlay-modal.tsx";
import type { ExtensionInstallFields } from "../../../../overlay/browser/extension-install.tsx";

interface ExtensionInstallDialogProps {
  state: ExtensionInstallState;
  onCancel(): void;
  onConfirm(): void;
}

/** Asks whether an extension may come into the browser, for as long as it is drawn. */
export function ExtensionInstallDialog(props: ExtensionInstallDialogProps) {
  const { state, onCancel, onConfirm } = props;
  // An empty description or icon becomes null here, just as a missing one does.
  const fields: ExtensionInstallFields = {
    extensionName: state.name,
    extensionSubtitle: state.description || null,
    iconUrl: state.iconDataUrl || null,
    permissions: state.permissions,
    hostPermissions: state.hostPermissions,
    loading: state.loading,
    installing: state.installing,
    errorText: state.errorText,
    isRefused: state.isRefused ?? false,
  };
  // Every action other than "install" counts as a cancel, and so does a change of the open state.
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.ExtensionInstall}
      contentProps={{ ...fields }}
      maxWidth={460}
      onAction={({ type }) => (type === "install" ? onConfirm() : onCancel())}
      onOpenChange={onCancel}
    />
  );
}
