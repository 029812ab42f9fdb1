import { t } from "@lingui/core/macro";
import type { ComputerDisplayState } from "../computer-states.ts";

export interface SessionProgress {
  lifecycle: "creating" | "connecting" | "ready" | "failed";
  /** How the session's computer stands. */
  computer: ComputerDisplayState | null;
  isLocal: boolean;
  /** "terminal" or "session". */
  label: string;
  /** There is something to see. */
  isLoaded: boolean;
}

export function computerStatusText(state: ComputerDisplayState | null): string | null {
  if (state === "waking") return t`Waking computer…`;
  return state === "stopping" ? t`Stopping computer…` : null;
}

/** What the user waits for until a session on a computer shows; empty when that is nothing worth a word. */
export function sessionStatusText(progress: SessionProgress): string {
  const { lifecycle, computer, isLocal, isLoaded, label } = progress;
  if (isLocal && lifecycle !== "failed") return "";
  const ofComputer = computerStatusText(computer);
  if (ofComputer) return ofComputer;
  if (lifecycle === "creating") return t`Starting ${label}…`;
  const isOpening = lifecycle === "connecting" || (lifecycle === "ready" && !isLoaded);
  return isOpening ? t`Opening ${label}…` : "";
}
