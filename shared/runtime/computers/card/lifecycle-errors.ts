import { t } from "@lingui/core/macro";

const repairRequests = [
  "daemon_repair_required",
  "DAEMON_REPAIR_REQUIRED",
  "request an explicit repair",
];

/** The service no longer takes the computer's token, which no repair mends. */
const credentialRejections = [
  "Invalid daemon token",
  "machine token rejected by server",
  "Tunnel auth rejected",
];

/** Whether the error of a computer's last operation asks for a repair. */
export function needsRepair(error: string | null): boolean {
  if (!error) return false;
  const hasOneOf = (texts: readonly string[]) => texts.some((text) => error.includes(text));
  return !hasOneOf(credentialRejections) && hasOneOf(repairRequests);
}

export function lifecycleErrorTitle(error: string): string {
  return needsRepair(error) ? t`Needs repair` : t`Wake failed`;
}

export function lifecycleErrorDetail(error: string): string {
  return needsRepair(error)
    ? t`The daemon process is present, but it cannot reconnect. Run repair to reinstall its connection credentials.`
    : error;
}
