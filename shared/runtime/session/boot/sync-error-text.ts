import { t } from "@lingui/core/macro";
/** What the error card says about a failure of the sync engine. */
export function syncErrorText(message: string): string {
  const text = message.replace(/\[sync-engine\]\s*/gi, "").trim();
  if (/no auth token|not authenticated/i.test(text)) {
    return t`Could not connect — authentication failed. Try again or log out and back in.`;
  }
  if (/network|fetch|ECONNREFUSED|ETIMEDOUT/i.test(text)) {
    return t`Could not connect — check your internet connection and try again.`;
  }
  return t`Something went wrong: ${text}`;
}
