import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { onDemand } from "../../components/on-demand.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

/** Three choices in two buttons: the tab stays open when the dialog is dismissed. */
export const TabCloseConfirmHost = observer(function TabCloseConfirmHost() {
  const pending = runtime.panes.activePane.tabs.activeCloseConfirm;
  const [stay, keepRunning, stop] = ["cancel", "default", "destructive"].map((kind) =>
    pending?.confirm.options.find((option) => option.kind === kind),
  );
  if (!pending || !stay) return null;

  const keep = keepRunning ?? stay;
  return (
    <ConfirmPrompt
      key={pending.tab.id}
      danger
      title={pending.confirm.title}
      description={pending.confirm.subtitle}
      cancelLabel={keep.label}
      confirmLabel={stop?.label ?? ""}
      onCancel={() => keep.run()}
      onConfirm={() => stop?.run()}
      onDismiss={() => stay.run()}
    />
  );
});

export const FileTrackingPromptHost = observer(function FileTrackingPromptHost() {
  const fileTracking = runtime.computerSettings.panel?.fileTracking;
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

const UninstallApp = onDemand(
  async () => (await import("./uninstall-app.tsx")).UninstallApp,
  () => true,
);

export const AppUninstallConfirmHost = observer(function AppUninstallConfirmHost() {
  return runtime.apps.pendingUninstallCatalogId && <UninstallApp />;
});

export const ReleaseNotesHost = observer(function ReleaseNotesHost() {
  const { updates } = runtime;
  const kind = updates.releaseNotesModalKind;
  if (!kind) return null;

  const body = updates.releaseNotes || t`No release notes available for this version.`;
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.WhatsNew}
      contentProps={{ title: t`What's new`, body }}
      maxWidth={540}
      zIndex={1100}
      onAction={() => (kind === "pre" ? void updates.applyUpdate() : updates.closeReleaseNotes())}
      onOpenChange={() => updates.closeReleaseNotes()}
    />
  );
});
