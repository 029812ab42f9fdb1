import { t } from "@lingui/core/macro";
import { isNetworkError, isNetworkErrorText } from "../../../http/network-error.ts";
import { textOf } from "../../../json.ts";

/** What an error says; null when it says nothing. */
export function errorDetails(error: unknown): string | null {
  return (error instanceof Error ? error.message : textOf(error)) || null;
}

export function errorMessage(error: unknown): string {
  return isNetworkError(error) ? unreachableText() : (errorDetails(error) ?? t`Unknown error`);
}

/** The service and the computer word their failures for who built them. */
export function friendlySetupError(text: string): string {
  if (/ComputerLifecycleLeaseBusyError|lifecycle is already owned/.test(text)) {
    return t`Setup is already running. This computer will update when it finishes.`;
  }
  return isNetworkErrorText(text) ? unreachableText() : text;
}

function unreachableText(): string {
  return t`Couldn’t reach Tovane. Check your connection and try again.`;
}
