/*
 * Ties the app download dialog to the frame, which holds whether it is open and for what reason.
 */
import { observer } from "mobx-react-lite";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { openLink } from "../../components/links/open-link.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

export const DownloadAppDialogHost = observer(function DownloadAppDialogHost() {
  const { frame } = runtime;
  // Every action closes the dialog; "open" follows its link first. For any other type the `url` is
  // not looked at.
  const onAction = ({ type, url }: PanelAction) => {
    if (type === "open") openLink(String(url));
    frame.closeDownloadModal();
  };
  return (
    <OverlayModal
      open={frame.downloadModalOpen}
      contentKey={PanelContentKey.DownloadApp}
      contentProps={{ reason: frame.downloadModalReason }}
      maxWidth={500}
      onAction={onAction}
      onOpenChange={() => frame.closeDownloadModal()}
    />
  );
});
