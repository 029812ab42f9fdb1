import { t } from "@lingui/core/macro";
import type { ComputerDisplayState } from "../computer-states.ts";

const grey = "#6b7280";
const blue = "#3b82f6";
const amber = "#f59e0b";

const statusColors: Record<ComputerDisplayState, string> = {
  online: "#22c55e",
  offline: grey,
  unlinked: grey,
  repairing: grey,
  waking: blue,
  stopping: blue,
  updating: blue,
  stopped: amber,
};

/** A computer that is unwell is shown in the colour of a warning, whatever it does. */
export function computerStatusColor(state: ComputerDisplayState, isUnhealthy: boolean): string {
  return isUnhealthy ? amber : statusColors[state];
}

/** The observed state of a part of an app that runs on a computer. */
export function componentStateLabel(state: string): string {
  switch (state) {
    case "running":
      return t`Running`;
    case "starting":
      return t`Starting…`;
    case "installing":
      return t`Installing…`;
    case "waking":
      return t`Waking…`;
    default:
      return state;
  }
}
