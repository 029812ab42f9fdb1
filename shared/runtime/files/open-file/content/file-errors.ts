import { t } from "@lingui/core/macro";
import { isNetworkError } from "../../../../http/network-error.ts";
import { toError } from "../../../../to-error.ts";

/** The source of a file has refused to read or write it. */
export class FileRefusedError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

/** Whether the file itself is out of reach, and not only the way to it. */
export function isFileGone(error: unknown): boolean {
  return error instanceof FileRefusedError && [403, 404].includes(error.status);
}

/** Who has a file: the service itself, a computer that it wakes, or one that only its owner can switch on. */
export type FileHost = "service" | "cloud" | "device";

/** What the user reads of a failure. */
export function fileLoadErrorText(failure: unknown, host: FileHost = "device"): string {
  const { message, name } = toError(failure);
  const holds = (...parts: string[]) => parts.some((part) => message.includes(part));
  const offline = () => {
    if (host === "service") return t`Couldn't reach storage`;
    return host === "cloud"
      ? t`Computer is offline. Waking it up. Try again in a moment.`
      : t`Computer is offline. Try again when it is back.`;
  };
  if (name === "TimeoutError") return t`Connection timed out`;
  if (holds("not found or offline")) return offline();
  if (holds("404", "not found", "_not_found")) return t`File not found`;
  if (holds("403", "denied")) return t`Permission denied`;
  if (holds("computer_offline", "503") || statusOf(failure) === 503) return offline();
  if (holds("background service is not connected", "IPC bridge not available")) {
    return t`Tovane background service is reconnecting. Try again in a moment.`;
  }
  if (isNetworkError(failure) || holds("fetch", "network")) return t`Connection failed`;
  if (holds("local file")) return t`Could not read local file`;
  return holds("timed out", "timeout") ? t`Connection timed out` : message;
}

/** Whether another try may succeed by itself. */
export function isRetryableFileError(failure: unknown): boolean {
  const { message, name } = toError(failure);
  if (name === "TimeoutError" || name === "AbortError") return name === "TimeoutError";
  return (
    isNetworkError(failure) ||
    statusOf(failure) === 503 ||
    /network|computer_offline|503|ECONNREFUSED|ECONNRESET/.test(message) ||
    message.includes("background service is not connected") ||
    (message.includes("RPC") && message.includes("timed out"))
  );
}

function statusOf(failure: unknown): number | undefined {
  return failure instanceof FileRefusedError ? failure.status : undefined;
}
