import { t } from "@lingui/core/macro";
import type { ComputerDisplayState } from "../computer-states.ts";

export interface SessionProgress {
  lifecycle: "creating" | "connecting" | "ready" | "failed";
  /** How the session's computer stands. */
  computer: ComputerDisplayState | null;
  isLocal: boolean;
  what: "terminal" | "session";
  /** There is something to see. */
  isLoaded: boolean;
}

export function computerStatusText(state: ComputerDisplayState | null): string | null {
  if (state === "waking") return t`Waking computer…`;
  return state === "stopping" ? t`Stopping computer…` : null;
}

/** What the user waits for until a session on a computer shows; empty when that is nothing worth a word. */
export function sessionStatusText(progress: SessionProgress): string {
  const { lifecycle, computer, isLocal, isLoaded, what } = progress;
  if (isLocal && lifecycle !== "failed") return "";
  const ofComputer = computerStatusText(computer);
  if (ofComputer) return ofComputer;
  const isTerminal = what === "terminal";
  if (lifecycle === "creating") return isTerminal ? t`Starting terminal…` : t`Starting session…`;
  const isOpening = lifecycle === "connecting" || (lifecycle === "ready" && !isLoaded);
  if (!isOpening) return "";
  return isTerminal ? t`Opening terminal…` : t`Opening session…`;
}
