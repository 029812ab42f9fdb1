import { t } from "@lingui/core/macro";
import type { ComputerDisplayState } from "./computer-states.ts";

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
