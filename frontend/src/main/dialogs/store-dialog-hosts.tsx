import { observer } from "mobx-react-lite";
import { onDemand } from "../../components/on-demand.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { runtime } from "../../runtime.ts";

/** Three choices in two buttons: the tab stays open when the dialog is dismissed. */
export const TabCloseConfirmHost = observer(function TabCloseConfirmHost() {
  const { activePane, all } = runtime.panes;
  // Others can take away what a tab shows while the user is at work beside it.
  const asking = [activePane, ...all].find(({ tabs }) => tabs.activeCloseConfirm);
  const pending = asking?.tabs.activeCloseConfirm;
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

// Most starts show none of these. Without their code the page goes on.

const FileTrackingPrompt = onDemand(
  async () => (await import("./file-tracking-prompt.tsx")).FileTrackingPrompt,
  () => true,
);
const ReleaseNotes = onDemand(
  async () => (await import("./release-notes.tsx")).ReleaseNotes,
  () => true,
);
const UninstallApp = onDemand(
  async () => (await import("./uninstall-app.tsx")).UninstallApp,
  () => true,
);

export const FileTrackingPromptHost = observer(function FileTrackingPromptHost() {
  return runtime.computerSettings.panel?.fileTracking.isPromptOpen && <FileTrackingPrompt />;
});

export const ReleaseNotesHost = observer(function ReleaseNotesHost() {
  return runtime.updates.releaseNotesModalKind && <ReleaseNotes />;
});

export const AppUninstallConfirmHost = observer(function AppUninstallConfirmHost() {
  return runtime.apps.pendingUninstallCatalogId && <UninstallApp />;
});
