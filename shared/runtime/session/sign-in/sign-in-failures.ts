import { t } from "@lingui/core/macro";

export type SignInProvider = "google" | "apple";

/** The user left the provider's page: no failure to show. */
export class SignInCancelledError extends Error {}

export function providerFailure(provider: SignInProvider): string {
  return provider === "google" ? t`Google sign-in failed` : t`Apple sign-in failed`;
}
