import { observer } from "mobx-react-lite";
import { useRef } from "react";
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

/** Asks whether to log out, and does it. Shown for as long as it is mounted. */
export const SignOutConfirm = observer(function SignOutConfirm({
  userId,
  surface = "default",
  allowComputerDisconnect = false,
  onClose,
  onSignedOut,
}: SignOutConfirmProps) {
  const { accountGate, computer, session } = runtime;
  const isLoggingOut = useRef(false);

  const apply = async (action: SignOutAction) => {
    if (action.type !== "sign-out") return onClose();
    if (isLoggingOut.current) return;
    isLoggingOut.current = true;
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
      }}
      maxWidth={380}
      surface={surface}
      onAction={(action) => void apply(action as SignOutAction)}
      onOpenChange={onClose}
    />
  );
});
