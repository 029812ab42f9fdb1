import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { runtime } from "../../../runtime.ts";
import { useAsyncAction } from "../../async/use-async-action.ts";
import { OverlayModal } from "../../overlay/overlay-modal.tsx";

interface AutoLoginPromptProps {
  card: ComputerCard;
  onClose(): void;
}

/** Asks for the password with which the computer logs its user in after a restart. Nothing here keeps it. */
export const AutoLoginPrompt = observer(function AutoLoginPrompt({
  card,
  onClose,
}: AutoLoginPromptProps) {
  const { isRunning, error, setError, run } = useAsyncAction();
  const [isSaved, setSaved] = useState(false);
  const isClosed = useRef(false);
  const close = () => {
    isClosed.current = true;
    onClose();
  };
  const submit = async (password: string) => {
    const { setup } = card.panel.actions;
    const isConfigured = await run(() => setup.configureAutoLogin(card.id, password));
    if (isConfigured) return setSaved(true);
    const isRefused = isConfigured === false;
    const reason = isRefused
      ? t`Failed to configure. Check the password and try again.`
      : t`Connection error. Is the computer online?`;
    // The dialog may be closed at any time. Nobody is to rely on a login that was refused.
    if (isClosed.current) runtime.toast.error(reason);
    else setError(reason);
  };
  const onAction = (action: PanelAction) => {
    if (action.type === "submit") void submit(String(action.password));
    else close();
  };
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.AutoLogin}
      contentProps={{ username: card.osUsername, busy: isRunning || isSaved, isSaved, error }}
      maxWidth={400}
      onAction={onAction}
      onOpenChange={close}
    />
  );
});
