/*
 * Turns the state of an update into the words shown for it: a title, a button, a progress line and
 * toasts. The phase picks the text in nearly all of them, and an update that is being applied can
 * override it. The functions keep nothing and start nothing; they only read what they are given.
 * Texts are translated at each call, so they follow the language in use then.
 */
import { t } from "@lingui/core/macro";
import type { ComputerUpdateState, UpdatePhase } from "./update-state.ts";

/** The next step that is offered. */
export type UpdateStep = "check" | "download" | "apply";

/**
 * Each phase but "available" and "downloaded" leads to a check, also "error", so a failed update
 * can be tried again from the start.
 */
export function primaryUpdateAction(phase: UpdatePhase): UpdateStep {
  if (phase === "available") return "download";
  return phase === "downloaded" ? "apply" : "check";
}

/** How an update stands, as a title. */
export function updateStatusText(update: {
  phase: UpdatePhase;
  availableVersion?: string | null;
  lastError?: string | null;
}): string {
  const { phase, availableVersion, lastError } = update;
  // Stays falsy without a version, so that the cases below fall back to their general text.
  const found = availableVersion && t`Version ${availableVersion} available`;
  switch (phase) {
    case "checking":
      return t`Checking for updates...`;
    case "available":
      return found || t`Update available`;
    case "downloading":
      return found || t`Downloading...`;
    case "downloaded":
      return t`Ready to install`;
    case "error":
      return lastError || t`Update check failed`;
    // Idle and up-to-date share this title.
    default:
      return t`App is up to date`;
  }
}

/** On the button for the next step. */
export function updateActionLabel(update: {
  phase: UpdatePhase;
  isApplying: boolean;
  progressPercent?: number | null;
  checkLabel?: string;
}): string {
  const { phase, isApplying, progressPercent, checkLabel } = update;
  // Comes before the phase, because a state that is being applied still has one, such as
  // "downloaded", which would offer "Restart" again.
  if (isApplying) return t`Restarting...`;
  if (phase === "checking") return t`Checking for updates...`;
  if (phase === "downloading") {
    // The 0 only keeps the rounding valid; it is never shown, as the next line leaves the
    // percentage out unless progress is a number. So 33.5 gives 34%, and a real 0 gives 0%.
    const percent = Math.round(progressPercent ?? 0);
    return typeof progressPercent === "number" ? t`Downloading... ${percent}%` : t`Downloading...`;
  }
  const step = primaryUpdateAction(phase);
  if (step === "check") return checkLabel || t`Check for updates`;
  return step === "download" ? t`Download` : t`Restart`;
}

/** Beside the version of a computer; null while nothing happens. */
export function updateProgressText(
  phase: UpdatePhase,
  isApplying: boolean,
  progressPercent: number | null,
): string | null {
  const percent = Math.round(progressPercent ?? 0);
  switch (phase) {
    case "checking":
      return t`Checking for updates…`;
    case "downloading":
      // Compared with null and not by truthiness, or a download at 0 would lose its percentage.
      return progressPercent === null ? t`Downloading update…` : t`Downloading update… ${percent}%`;
    case "downloaded":
      return isApplying
        ? t`Restarting to install update…`
        : t`Update downloaded · Waiting to restart`;
    case "error":
      return t`Update check failed`;
    // Idle, available and up-to-date have nothing under way.
    default:
      return null;
  }
}

/** As a step begins on a computer. */
export function updateStartToastText(step: UpdateStep, computer: string): string {
  return step === "apply"
    ? t`Restarting ${computer} to install update…`
    : t`Downloading update for ${computer}…`;
}

/** What has come of a step on a computer; `state` is how it stands since then. */
export function updateResultToast(
  step: UpdateStep,
  computer: string,
  state: ComputerUpdateState | null,
): { kind: "success" | "error" | "info"; message: string } {
  const success = (message: string) => ({ kind: "success", message }) as const;
  const info = (message: string) => ({ kind: "info", message }) as const;
  const isApply = step === "apply";
  // No state is treated as idle and so ends in the last case, as up to date.
  const { phase = "idle", availableVersion = null } = state ?? {};
  // Only for the sentences that must name a version; the "available" case has a text without one.
  const version = availableVersion ?? "?";
  if (phase === "error") {
    // An empty error text counts as none, too.
    const reason = state?.error || t`unknown error`;
    return { kind: "error", message: t`Update failed: ${reason}` };
  }
  // Must come before the switch: a state that is applying may still be "downloaded", which would
  // be told as waiting.
  if (state?.applying || phase === "downloading") {
    return success(
      isApply
        ? t`${computer} is restarting to apply v${version}`
        : t`${computer} is downloading v${version}`,
    );
  }
  switch (phase) {
    case "downloaded":
      // After "apply" the download is still there but the restart hasn't begun, so the toast says
      // it will come later; after other steps it only tells that the update is ready.
      return isApply
        ? info(t`${computer} will restart when active work finishes`)
        : success(t`Update downloaded — restart when ready`);
    case "available":
      return success(
        availableVersion ? t`Update v${availableVersion} is available` : t`Update available`,
      );
    case "checking":
      return info(t`Checking ${computer} for updates…`);
    default:
      return success(t`${computer} is already up to date`);
  }
}
