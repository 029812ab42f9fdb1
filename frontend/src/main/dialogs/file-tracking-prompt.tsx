/*
 * Draws the file tracking prompt from the store, which supplies the texts, the choice of buttons
 * and the busy flag, and takes each answer back. It keeps no state of its own.
 */
import { observer } from "mobx-react-lite";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { runtime } from "../../runtime.ts";

export const FileTrackingPrompt = observer(function FileTrackingPrompt() {
  const fileTracking = runtime.computerSettings.panel?.fileTracking;
  // Covers a missing computer panel too, as the chain then gives undefined.
  if (!fileTracking?.isPromptOpen) return null;
  return (
    <ConfirmPrompt
      title={fileTracking.promptTitle}
      description={fileTracking.promptDescription}
      confirmLabel={fileTracking.promptPrimaryLabel}
      cancelLabel={fileTracking.promptCancelLabel}
      secondaryLabel={fileTracking.promptSecondaryLabel}
      hideCancel={!fileTracking.showPromptCancel}
      loading={fileTracking.isPromptBusy}
      onConfirm={() => void fileTracking.confirmPrompt()}
      onCancel={() => fileTracking.closePrompt()}
      onSecondary={() => void fileTracking.openApprovalSettings()}
    />
  );
});
