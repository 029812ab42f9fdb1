/*
 * Draws the account panel, which either lists the accounts with their spaces or shows the sign-in
 * form. It keeps no state of its own: the opener passes in the view, the step and the fields, and
 * each choice goes back to it as an action. What is seen changes only when the opener answers with
 * new props.
 */
import { t } from "@lingui/core/macro";
import type { AccountGateAction, AccountGateFields } from "#shared/types/account-panels.ts";
import {
  AccountGroup,
  AccountList,
  PlusRow,
  SpaceRow,
} from "../../components/account-list/account-list.tsx";
import { signInFormProps } from "../../components/forms/sign-in-form-props.ts";
import { UnseenDialogTitle } from "../../components/modal/dialog-speech.tsx";
import { AccountPanelBody, PanelSignInForm } from "./panel-sign-in-form.tsx";

interface AccountGateProps extends AccountGateFields {
  onAction(action: AccountGateAction): void;
}

/** Offers the spaces of this device's accounts, or signs one in. */
export function AccountGate(props: AccountGateProps) {
  // Without accounts there is nothing to choose from, so even the view "picker" shows the form.
  const showLogin = props.view === "login" || !props.hasAccounts;
  return (
    <AccountPanelBody>
      <UnseenDialogTitle>{showLogin ? t`Log in` : t`Accounts`}</UnseenDialogTitle>
      {showLogin ? <Login {...props} /> : <Chooser {...props} />}
    </AccountPanelBody>
  );
}

/**
 * An account without spaces gets a row that starts a login with its userId. The general button for
 * adding an account sends the same action without one.
 */
function Chooser({ accounts, onAction }: AccountGateProps) {
  return (
    <AccountList
      hasSpaces={accounts.some(({ spaces }) => spaces.length > 0)}
      onAddAccount={() => onAction({ type: "start-login" })}
    >
      {accounts.map(({ id: userId, email, spaces }) => (
        <AccountGroup key={userId} name={email}>
          {spaces.map((space) => (
            <SpaceRow
              key={space.id}
              space={space}
              onClick={() => onAction({ type: "select-space", userId, spaceId: space.id })}
            />
          ))}
          {spaces.length === 0 && (
            <PlusRow
              label={t`Sign in to load spaces`}
              onClick={() => onAction({ type: "start-login", userId })}
            />
          )}
        </AccountGroup>
      ))}
    </AccountList>
  );
}

function Login(props: AccountGateProps) {
  const { step, hasAccounts, isLoading, promptTitle, promptSubtitle, onAction } = props;
  const form = signInFormProps(props, onAction);
  const back = () => onAction({ type: "back" });

  // The order of the props matters, as later ones win: the opener's prompt replaces the form's own
  // title and subtitle, but only in the email step. Back from that step leads to the list of
  // accounts, so it is left out when there are none.
  return (
    <PanelSignInForm
      {...form}
      {...(step === "email" && {
        title: promptTitle ?? form.title,
        subtitle: promptSubtitle ?? form.subtitle,
      })}
      isLoading={isLoading}
      onEmailStepBack={hasAccounts ? back : undefined}
      onCodeStepBack={back}
    />
  );
}
