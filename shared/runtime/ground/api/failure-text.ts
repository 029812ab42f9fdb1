import { t } from "@lingui/core/macro";
import { isNetworkError } from "../../../http/network-error.ts";
import { toError } from "../../../to-error.ts";

/** Why a request has failed, for the user: mostly the service's own words. */
export function failureText(
  error: unknown,
  unreachableText = t`Couldn't reach the server`,
): string {
  if (isNetworkError(error)) return unreachableText;
  const { message } = toError(error);
  return message === "computer_offline" ? computerOfflineText() : message;
}

export function computerOfflineText(): string {
  return t`The computer is offline.`;
}
