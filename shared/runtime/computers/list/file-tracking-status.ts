import { msg, t } from "@lingui/core/macro";
import { isRecord, ownValue } from "../../../json.ts";
import { translate } from "../../../locale/i18n.ts";

const states = ["enabled", "disabled", "restart-required", "unavailable", "failed"] as const;

const failureTexts = {
  "native-backend-missing": msg`File tracking isn't installed on this computer yet.`,
  "unsupported-platform": msg`This computer's system can't run file tracking.`,
  "approval-denied": msg`The approval was denied. Allow Tovane in system settings, then try again.`,
  "signature-invalid": msg`The file tracking extension failed its signature check.`,
  "os-policy-blocked": msg`A system policy is blocking file tracking on this computer.`,
  "install-failed": msg`Installing file tracking didn't finish.`,
  "health-check-failed": msg`File tracking installed but failed its health check.`,
  "uninstall-failed": msg`Turning file tracking off didn't finish.`,
};

export type FileTrackingFailure = keyof typeof failureTexts;

/** Whether a computer keeps what the agent changes, so that it can be undone. The computer itself answers it. */
export interface FileTrackingStatus {
  state: (typeof states)[number];
  /** Its system waits for the user to allow it there. */
  needsLocalApproval: boolean;
  failure?: FileTrackingFailure;
  /** What the computer itself says of the failure. */
  details?: string;
}

/** Null for whatever is no such status. */
export function parseFileTrackingStatus(value: unknown): FileTrackingStatus | null {
  if (!isRecord(value)) return null;
  const { details, failure, needsLocalApproval } = value;
  const state = states.find((one) => one === value.state);
  if (!state || typeof needsLocalApproval !== "boolean") return null;
  return {
    state,
    needsLocalApproval,
    ...(isFailure(failure) && { failure }),
    ...(typeof details === "string" && details && { details }),
  };
}

export function canEnableFileTracking(status: FileTrackingStatus | null): boolean {
  return status?.state !== "enabled" && status?.state !== "unavailable";
}

export function fileTrackingStatusLabel(
  status: FileTrackingStatus | null,
  isLoading: boolean,
): string {
  if (!status && isLoading) return "…";
  if (status?.state === "enabled") return t`On`;
  return status?.state === "unavailable" ? t`Not supported` : t`Off`;
}

/** Why it does not work; null where there is nothing to say. */
export function fileTrackingReason(status: FileTrackingStatus | null): string | null {
  if (!status || status.state === "enabled") return null;
  if (status.details) return status.details;
  if (status.failure) return translate(failureTexts[status.failure]);
  return status.state === "restart-required"
    ? t`Restart this computer to finish turning on file tracking.`
    : null;
}

export function fileTrackingApprovalElsewhereText(computer: string): string {
  return t`Turn on file tracking in Tovane on ${computer}`;
}

function isFailure(value: unknown): value is FileTrackingFailure {
  return typeof value === "string" && ownValue(failureTexts, value) !== undefined;
}
