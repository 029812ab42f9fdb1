import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import { countDrafts } from "#shared/runtime/session/count-drafts.ts";
import type { WaitingWork } from "#shared/runtime/session/waiting-work.ts";
import type { SignOutAction } from "#shared/types/account-panels.ts";
import { type ModalPanel, PanelContentKey } from "#shared/types/overlay.ts";
import { hasLosses, type Losses, noLosses } from "#shared/types/shell-dialogs.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

/** Most have nothing to send; a word about it would only flash. */
const sendingShownAfterMs = 300;

interface LeftWork extends WaitingWork, Losses {
  drafts: number;
}

const nothingLeft: LeftWork = { messages: 0, changes: 0, drafts: 0, ...noLosses };

function losesWork({ isUnreadable = false, ...left }: LeftWork): boolean {
  return isUnreadable || left.messages + left.changes + left.drafts > 0 || hasLosses(left);
}

interface SignOutConfirmProps {
  /** Whom to log out, when that may be another than the user of this window. */
  userId?: string;
  surface?: ModalPanel["surface"];
  allowComputerDisconnect?: boolean;
  /** The press that led here has agreed to a log-out that loses nothing; only a loss is asked about. */
  hasAgreed?: boolean;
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
  hasAgreed = false,
  onClose,
  onSignedOut,
}: SignOutConfirmProps) {
  const { accountGate, computer, session } = runtime;
  const isLoggingOut = useRef(false);
  const isCancelled = useRef(false);
  const [isSending, setSending] = useState(false);
  const [left, setLeft] = useState(nothingLeft);
  const isLossy = losesWork(left);
  const previousUserId = useRef(session.user?.id).current;

  const close = () => {
    isCancelled.current = true;
    if (previousUserId && previousUserId !== session.user?.id) void session.enter(previousUserId);
    onClose();
  };

  const mayLoseWork = async () => {
    const showSending = setTimeout(() => setSending(true), sendingShownAfterMs);
    const canSend = !userId || (await accountGate.enterToLogOut(userId));
    const waiting = canSend
      ? {
          ...(await session.sendWaitingWork()),
          drafts: countDrafts(runtime),
          ...(await runtime.listLosses(session.user?.id)),
        }
      : left;
    clearTimeout(showSending);
    setSending(false);
    setLeft(waiting);
    return losesWork(waiting);
  };

  const apply = async (action: SignOutAction) => {
    if (action.type !== "sign-out") return close();
    if (isLoggingOut.current) return;
    isLoggingOut.current = true;
    if (!isLossy && userId && !(await accountGate.mayEndPages(userId))) return close();
    if (!isLossy && (await mayLoseWork())) {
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

  const applyFirst = useRef(apply);
  useEffect(() => {
    if (hasAgreed) void applyFirst.current({ type: "sign-out", disconnectComputer: false });
  }, [hasAgreed]);

  return (
    <OverlayModal
      open={!hasAgreed || isSending || isLossy}
      contentKey={PanelContentKey.SignOut}
      contentProps={{
        allowComputerDisconnect: allowComputerDisconnect && computer.canDisconnect,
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
