import { isRecord, parseRecord, textOf } from "../../../json.ts";

/** With one of these the computer has lost a preview that it can simply run again. */
const recoverableTexts = [
  "missing_from_snapshot",
  "preview slot is missing",
  "preview computer disconnected before the relay could load",
  "preview relay requires a connected daemon computer",
];

/** The `error_detail` of a part of an app as a record; null for a plain text. */
export function runtimeErrorRecord(detail: unknown): Record<string, unknown> | null {
  return isRecord(detail) ? detail : parseRecord(detail);
}

/** What the user can be told of it. */
export function runtimeErrorText(detail: unknown): string | null {
  const record = runtimeErrorRecord(detail);
  if (!record) return wordsOf(detail);
  if (record.reason === "missing_from_snapshot") return null;
  return wordsOf(record.message) ?? wordsOf(record.last_log_lines) ?? wordsOf(record.reason);
}

export function runtimeErrorReason(detail: unknown): string | null {
  return wordsOf(runtimeErrorRecord(detail)?.reason);
}

export function isRecoverablePreviewError(detail: unknown): boolean {
  const text = `${runtimeErrorReason(detail)} ${runtimeErrorText(detail)}`.toLowerCase();
  return recoverableTexts.some((known) => text.includes(known));
}

/** Says no more than that the computer was away for a while. */
export function isReconnectTimeoutError(detail: unknown): boolean {
  return /did not reconnect within \d+ms/i.test(runtimeErrorText(detail) ?? "");
}

function wordsOf(value: unknown): string | null {
  return textOf(value)?.trim() || null;
}
