import { observer } from "mobx-react-lite";
import { databasesOf } from "#shared/runtime/apps/databases/databases-store.ts";
import type { PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../../runtime.ts";

interface DatabasePromptProps {
  contentKey: PanelContentKey;
  busy: boolean;
  currentName?: string;
  /** Answers whether the database has the name now. */
  onName(name: string): Promise<boolean>;
  onClose(): void;
}

/** Asks for the name of a database. Stays open with the reason while the service refuses it. */
export const DatabasePrompt = observer(function DatabasePrompt({
  contentKey,
  busy,
  currentName,
  onName,
  onClose,
}: DatabasePromptProps) {
  const store = databasesOf(runtime);
  const close = () => {
    store.clearError();
    onClose();
  };
  const onAction = async ({ type, name }: PanelAction) => {
    if (type === "close") close();
    else if (await onName(String(name))) onClose();
  };
  return (
    <OverlayModal
      open
      contentKey={contentKey}
      contentProps={{ busy, currentName, error: store.error }}
      maxWidth={420}
      locked={busy}
      onAction={(action) => void onAction(action)}
      onOpenChange={close}
    />
  );
});
