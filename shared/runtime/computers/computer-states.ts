import { t } from "@lingui/core/macro";

/** What the service does with a computer now, or has done with it last. */
const operations = ["unlinked", "waking", "stopping", "repairing", "updating", "stopped"] as const;

export type ComputerDisplayState = (typeof operations)[number] | "online" | "offline";

/** How a computer stands, in one word. What is done with it says more than whether it is connected. */
export function displayStateOf(
  operation: unknown,
  connection: unknown,
  isUpdating: boolean,
): ComputerDisplayState {
  const running = operations.find((one) => one === operation);
  if (running) return running;
  if (connection !== "online") return "offline";
  return isUpdating ? "updating" : "online";
}

export function displayStateLabel(state: ComputerDisplayState, kind?: string | null): string {
  switch (state) {
    case "online":
      return t`Online`;
    case "offline":
      return t`Offline`;
    case "unlinked":
      return t`Unlinked`;
    case "waking":
      return kind === "vorn-sandbox" ? t`Waking cloud computer...` : t`Waking…`;
    case "stopping":
      return t`Stopping…`;
    case "repairing":
      return t`Repairing...`;
    case "updating":
      return t`Updating…`;
    case "stopped":
      return t`Stopped`;
  }
}
