/*
 * Shows the state of two desktop permissions in an overlay and turns the actions of its panel into
 * calls on `DevicePermissions`.
 */
import { observer } from "mobx-react-lite";
import type { DevicePermissions } from "#shared/runtime/computers/device/device-permissions.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../overlay/overlay-modal.tsx";

interface DesktopPermissionsPromptProps {
  permissions: DevicePermissions;
  onClose(): void;
}

/** Who opens it keeps the permissions fresh. */
export const DesktopPermissionsPrompt = observer(function DesktopPermissionsPrompt({
  permissions,
  onClose,
}: DesktopPermissionsPromptProps) {
  // Read during render so that the observer tracks them and hands new values to the panel.
  const { accessibility, isSynced, screenRecording } = permissions;
  // Opening a permission leaves the prompt open. An action type without a branch here closes it,
  // so a new panel action needs its own.
  const onAction = ({ type }: PanelAction) => {
    if (type === "open-accessibility") void permissions.open("accessibility");
    else if (type === "open-screen-recording") void permissions.open("screen");
    else onClose();
  };
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.DesktopPermissions}
      contentProps={{ accessibility, screenRecording, synced: isSynced }}
      maxWidth={480}
      onAction={onAction}
      onOpenChange={onClose}
    />
  );
});
