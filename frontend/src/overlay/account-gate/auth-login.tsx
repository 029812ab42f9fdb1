/*
 * Wraps the shared sign-in form for a panel that only signs in. It holds no state and passes every
 * step to the opener as an action.
 */
import { t } from "@lingui/core/macro";
import type { AuthLoginFields, SignInAction } from "#shared/types/account-panels.ts";
import { signInFormProps } from "../../components/forms/sign-in-form-props.ts";
import { AccountPanelBody, PanelSignInForm } from "./panel-sign-in-form.tsx";

interface AuthLoginProps extends AuthLoginFields {
  onAction(action: SignInAction | { type: "back" | "close" }): void;
}

/** Signs in, without offering the accounts of this device. */
export function AuthLogin({ onAction, loading, ...fields }: AuthLoginProps) {
  // The form's props are spread first, so that the title here replaces theirs in both steps. Back
  // closes the panel from the email step but only goes one step back from the code step.
  return (
    <AccountPanelBody>
      <PanelSignInForm
        {...signInFormProps(fields, onAction)}
        title={t`Log in to continue`}
        isLoading={loading}
        onEmailStepBack={() => onAction({ type: "close" })}
        onCodeStepBack={() => onAction({ type: "back" })}
      />
    </AccountPanelBody>
  );
}
