/*
 * Turns the sign-in fields into props for a form, with each callback sending one action to a
 * single `onAction`. The result has no `isLoading` and no back handlers, so a form that needs them
 * must get them from its caller.
 */
import { t } from "@lingui/core/macro";
import type { SignInAction, SignInFields } from "#shared/types/account-panels.ts";

/** What all sign-in forms have in common: the fields, their usual texts, and an action for each wish. */
export function signInFormProps(fields: SignInFields, onAction: (action: SignInAction) => void) {
  const { step, email, code, codePage, error, canContinueWithApple, canContinueWithGoogle } =
    fields;
  const isEmailStep = step === "email";
  return {
    step,
    email,
    code,
    error,
    title: isEmailStep ? t`Sign in` : t`Enter code`,
    subtitle: isEmailStep ? t`Enter your email to receive a verification code` : codePlace(fields),
    codePage: isEmailStep ? null : codePage,
    onSetEmail: (value: string) => onAction({ type: "set-email", value }),
    onSetCode: (value: string) => onAction({ type: "set-code", value }),
    onSendCode: () => onAction({ type: "send-code" }),
    onVerifyCode: () => onAction({ type: "verify-code" }),
    ...(codePage === undefined && {
      // Spreading false adds no key, so where a code page is set, even to null, the callback is
      // missing and the form shows no button for it.
      onOpenEmailApp: () => onAction({ type: "open-email-app" }),
    }),
    ...(canContinueWithApple && {
      onContinueWithApple: () => onAction({ type: "continue-with-apple" }),
    }),
    ...(canContinueWithGoogle && {
      onContinueWithGoogle: () => onAction({ type: "continue-with-google" }),
    }),
  };
}

function codePlace({ codePage, email }: SignInFields): string {
  // Undefined means that a mail was sent, a page's address that the code can be read there, and
  // null that someone has to be asked for it.
  if (codePage === undefined) return t`We sent a code to ${email}`;
  return codePage
    ? t`This service sends no mail. It shows the code for ${email} here:`
    : t`This service sends no mail. Ask whoever runs it for the code for ${email}.`;
}
