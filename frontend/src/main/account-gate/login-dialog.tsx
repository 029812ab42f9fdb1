/*
 * Shows sign-in and the choice of a space in an overlay modal. The state goes out as plain
 * `fields`, gathered from the gate, the accounts, the sign-in flow and the session; what the user
 * does comes back as actions, which `apply` hands to the store in charge.
 */
import { observer } from "mobx-react-lite";
import type { AccountGateAction, AccountGateFields } from "#shared/types/account-panels.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";
import { applySignInAction, signInFields } from "./sign-in-flow.ts";

interface LoginDialogProps {
  open: boolean;
  /**
   * When false, the modal is locked and its wish to close is ignored.
   */
  dismissible: boolean;
  onClose(): void;
}

/** The account gate as a dialog, over a window that can be used without an account. */
export const LoginDialog = observer(function LoginDialog(props: LoginDialogProps) {
  const { open, dismissible, onClose } = props;
  const { accountGate, accounts, authFlow, session } = runtime;

  // Accounts and spaces are reduced to ids, emails and names. The dialog knows two views, so
  // whatever isn't "login", such as "device", is shown as the picker.
  const fields = {
    ...signInFields(),
    dismissible,
    view: accountGate.view === "login" ? "login" : "picker",
    hasAccounts: accountGate.hasAccounts,
    accounts: accounts.accounts.map(({ id, email, spaces = [] }) => ({
      id,
      email,
      spaces: spaces.map(({ id, name }) => ({ id, name })),
    })),
    isLoading: authFlow.isLoading,
    promptTitle: session.authPrompt?.title,
    promptSubtitle: session.authPrompt?.subtitle,
  } satisfies AccountGateFields;

  // Handles what concerns the gate or the dialog itself; the remaining actions are those of the
  // sign-in form and are shared with the card.
  const apply = (action: AccountGateAction) => {
    if (action.type === "close") onClose();
    else if (action.type === "back") accountGate.back();
    else if (action.type === "start-login") accountGate.startLogin(action.userId);
    else if (action.type === "select-space")
      void accountGate.complete(action.userId, action.spaceId);
    else applySignInAction(action);
  };

  return (
    <OverlayModal
      open={open}
      contentKey={PanelContentKey.AccountGate}
      contentProps={fields}
      maxWidth={session.authPrompt?.wide ? 580 : 400}
      locked={!dismissible}
      onAction={(action) => apply(action as AccountGateAction)}
      onOpenChange={() => dismissible && onClose()}
    />
  );
});
