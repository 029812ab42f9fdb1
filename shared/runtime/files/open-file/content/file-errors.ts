import { t } from "@lingui/core/macro";
import { isNetworkError } from "../../../../http/network-error.ts";
import { toError } from "../../../../to-error.ts";
import { daemonAway, daemonLate } from "../../../../types/failure-codes.ts";
import { CallError, hasCode } from "../../../ground/api/responses.ts";

/** Who has a file: the service itself, a computer that it wakes, or one that only its owner can switch on. */
export type FileHost = "service" | "cloud" | "device";

/** What the user reads of a failure. */
export function fileLoadErrorText(failure: unknown, host: FileHost = "device"): string {
  if (statusOf(failure) === 503) {
    if (host === "service") return t`Couldn't reach storage`;
    return host === "cloud"
      ? t`Computer is offline. Waking it up. Try again in a moment.`
      : t`Computer is offline. Try again when it is back.`;
  }
  const { message, name } = toError(failure);
  if (name === "TimeoutError") return t`Connection timed out`;
  return isNetworkError(failure) ? t`Connection failed` : message;
}

/** For an answer about a file that has no words of its own. */
export function wordlessFileText(status: number): string {
  if (status === 404) return t`File not found`;
  return status === 403 ? t`Permission denied` : t`Server error (${status})`;
}

/** Whether a file of a container is itself out of reach, and not only the way to it. */
export function isFileGone(failure: unknown): boolean {
  return [403, 404].includes(statusOf(failure) ?? 0);
}

/** Whether another try may succeed by itself. */
export function isRetryableFileError(failure: unknown): boolean {
  return (
    isNetworkError(failure) ||
    toError(failure).name === "TimeoutError" ||
    statusOf(failure) === 503 ||
    hasCode(failure, daemonAway) ||
    hasCode(failure, daemonLate)
  );
}

/** The same for a save, which reads the file again before it writes. So it may also have been done without an answer. */
export function isRetryableSaveError(failure: unknown): boolean {
  return isRetryableFileError(failure) || statusOf(failure) === 504;
}

function statusOf(failure: unknown): number | undefined {
  return failure instanceof CallError ? failure.status : undefined;
}
