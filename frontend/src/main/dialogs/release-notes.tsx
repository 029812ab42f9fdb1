/*
 * Shows the notes of an update for as long as the updates store names a kind of notes. Each action
 * of the panel, like its closing, only asks the store to close them.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

export const ReleaseNotes = observer(function ReleaseNotes() {
  const { updates } = runtime;
  if (!updates.releaseNotesModalKind) return null;

  // Empty notes get the fallback as well as missing ones.
  const body = updates.releaseNotes || t`No release notes available for this version.`;
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.WhatsNew}
      contentProps={{ title: t`What's new`, body }}
      maxWidth={540}
      zIndex={1100}
      onAction={() => updates.closeReleaseNotes()}
      onOpenChange={() => updates.closeReleaseNotes()}
    />
  );
});
