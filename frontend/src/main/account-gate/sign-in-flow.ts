/*
 * Gives the sign-in form its two directions: the fields to show and the actions to carry out.
 */
import type { SignInAction, SignInFields } from "#shared/types/account-panels.ts";
import { runtime } from "../../runtime.ts";

// What the gate's card and its dialog both show and do.

export function signInFields(): SignInFields {
  // Read field by field on each call, so an observer that calls this while rendering is drawn
  // again when one changes.
  const { step, email, code, codePage, error, canContinueWithGoogle, canContinueWithApple } =
    runtime.authFlow;
  return { step, email, code, codePage, error, canContinueWithGoogle, canContinueWithApple };
}

export function applySignInAction(action: SignInAction) {
  // The form shows a failure by itself.
  carryOut(action).catch(() => {});
}

/**
 * Being `async`, it turns even an exception thrown at once into a rejection, which the caller's
 * `catch` then takes. Typing and sending the code stay with `authFlow`; the steps that complete a
 * login go through `accountGate`.
 */
async function carryOut(action: SignInAction): Promise<unknown> {
  const { accountGate, authFlow } = runtime;
  switch (action.type) {
    case "set-email":
      return authFlow.setEmail(action.value);
    case "set-code":
      return authFlow.setCode(action.value);
    case "send-code":
      return authFlow.sendCode();
    case "verify-code":
      return accountGate.finishLogin();
    case "continue-with-google":
      return accountGate.finishGoogleLogin();
    case "continue-with-apple":
      return accountGate.finishAppleLogin();
    case "open-email-app":
      return window.open("mailto:", "_blank", "noopener");
  }
}
