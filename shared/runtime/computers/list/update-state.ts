import { isRecord, parseJson, textOf } from "../../../json.ts";

const phases = [
  "idle",
  "checking",
  "available",
  "downloading",
  "downloaded",
  "up-to-date",
  "error",
] as const;

export type UpdatePhase = (typeof phases)[number];

/** How the program that makes a machine a computer is being updated. The service keeps it as JSON in the computer's row. */
export interface ComputerUpdateState {
  /** The desktop program, or the daemon alone. */
  kind: "tovane" | "daemon";
  phase: UpdatePhase;
  installedAppVersion: string | null;
  installedDaemonVersion: string | null;
  availableVersion: string | null;
  releaseNotes: string | null;
  progressPercent: number | null;
  error: string | null;
  /** It restarts into the new version. */
  applying: boolean;
  /** Only for comparing with another state's. */
  lastChangedAt: number | null;
}

export function isUpdatePhase(value: unknown): value is UpdatePhase {
  return (phases as readonly unknown[]).includes(value);
}

/** Null for whatever is no such state. */
export function parseComputerUpdateState(text: unknown): ComputerUpdateState | null {
  return readComputerUpdateState(parseJson(text));
}

export function readComputerUpdateState(stored: unknown): ComputerUpdateState | null {
  if (!isRecord(stored) || !isUpdatePhase(stored.phase)) return null;
  const numberOf = (value: unknown) => (typeof value === "number" ? value : null);
  return {
    kind: stored.kind === "daemon" ? "daemon" : "tovane",
    phase: stored.phase,
    installedAppVersion: textOf(stored.installedAppVersion) ?? null,
    installedDaemonVersion: textOf(stored.installedDaemonVersion) ?? null,
    availableVersion: textOf(stored.availableVersion) ?? null,
    releaseNotes: textOf(stored.releaseNotes) ?? null,
    progressPercent: numberOf(stored.progressPercent),
    error: textOf(stored.error) ?? null,
    applying: stored.applying === true,
    lastChangedAt: numberOf(stored.lastChangedAt),
  };
}

export function isActivelyUpdating(state: ComputerUpdateState | null): boolean {
  return state !== null && (state.applying || state.phase === "downloading");
}
