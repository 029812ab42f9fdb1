/** What the panels that sign in and out are shown, and what they report. */

export type SignInStep = "email" | "code";

export interface SignInFields {
  step: SignInStep;
  email: string;
  code: string;
  error: string | null;
  /** Of a service that sends no mail: where it shows its codes, or null for a user who may not see them. */
  codePage?: string | null;
  canContinueWithGoogle: boolean;
  canContinueWithApple: boolean;
}

export interface AccountGateFields extends SignInFields {
  view: "picker" | "login";
  hasAccounts: boolean;
  accounts: { id: string; email: string; spaces: { id: string; name: string }[] }[];
  isLoading: boolean;
  /** The words of the feature that asked for the sign-in. */
  promptTitle?: string;
  promptSubtitle?: string;
  dismissible?: boolean;
}

export interface AuthLoginFields extends SignInFields {
  loading: boolean;
}

export type SignInAction =
  | { type: "set-email" | "set-code"; value: string }
  | { type: "send-code" | "verify-code" | "open-email-app" }
  | { type: "continue-with-google" | "continue-with-apple" };

export type AccountGateAction =
  | SignInAction
  | { type: "select-space"; userId: string; spaceId: string }
  | { type: "start-login"; userId?: string }
  | { type: "back" }
  | { type: "close" };

export type SignOutAction = { type: "sign-out"; disconnectComputer: boolean } | { type: "close" };
