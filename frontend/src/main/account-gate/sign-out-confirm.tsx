import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import type { SignOutAction } from "#shared/types/account-panels.ts";
import { type ModalPanel, PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

interface SignOutConfirmProps {
  /** Whom to log out, when that may be another than the user of this window. */
  userId?: string;
  surface?: ModalPanel["surface"];
  allowComputerDisconnect?: boolean;
  onClose(): void;
  onSignedOut?(): void;
}

/**
 * Asks whether to log out, and does it. What waits is sent before; when that fails, it asks once more. It is
 * shown for as long as it is mounted.
 */
export const SignOutConfirm = observer(function SignOutConfirm({
  userId,
  surface = "default",
  allowComputerDisconnect = false,
  onClose,
  onSignedOut,
}: SignOutConfirmProps) {
  const { accountGate, computer, session } = runtime;
  const isLoggingOut = useRef(false);
  const isCancelled = useRef(false);
  const [isSending, setSending] = useState(false);
  const [left, setLeft] = useState({ messages: 0, changes: 0 });

  const close = () => {
    isCancelled.current = true;
    onClose();
  };

  /** Another account's work can only be sent once that is entered, which its log-out does. */
  const mayLoseWork = async () => {
    if ((userId ?? session.user?.id) !== session.user?.id) return false;
    setSending(true);
    const waiting = await session.sendWaitingWork();
    setSending(false);
    setLeft(waiting);
    return waiting.messages + waiting.changes > 0;
  };

  const apply = async (action: SignOutAction) => {
    if (action.type !== "sign-out") return close();
    if (isLoggingOut.current) return;
    isLoggingOut.current = true;
    const hasBeenTold = left.messages + left.changes > 0;
    if (!hasBeenTold && (await mayLoseWork())) {
      isLoggingOut.current = false;
      return;
    }
    if (isCancelled.current) return;
    const options = { revokeComputer: action.disconnectComputer };
    try {
      await (userId ? accountGate.logOutAccount(userId, options) : session.logOut(options));
    } finally {
      onClose();
    }
    onSignedOut?.();
  };

  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.SignOut}
      contentProps={{
        allowComputerDisconnect: allowComputerDisconnect && computer.hasMachineToken,
        isSending,
        ...left,
      }}
      maxWidth={380}
      surface={surface}
      onAction={(action) => void apply(action as SignOutAction)}
      onOpenChange={close}
    />
  );
});
