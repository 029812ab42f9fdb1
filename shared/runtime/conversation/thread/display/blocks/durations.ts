/*
 * Settles how long a turn took from times that may be missing, and words that length for headers.
 * Zero stands for an unknown time throughout, and labels then show no figure.
 */
import { t } from "@lingui/core/macro";
import { formatMinutes, formatSeconds } from "../../../../../locale/durations.ts";

type MaybeMs = number | null | undefined;

interface TurnTimes {
  durationMs?: MaybeMs;
  createdAt?: MaybeMs;
  finishedAt?: MaybeMs;
  /** Asked only for a turn that has no end, so that no other follows the clock. */
  now(): number;
  streaming: boolean;
}

export function turnDurationMs(times: TurnTimes): number {
  const [start, end] = [epochMs(times.createdAt), epochMs(times.finishedAt)];
  const stored = Math.max(0, times.durationMs ?? 0);
  // Two known times in order win over the stored length; the clock is asked last.
  if (start > 0 && end >= start) return end - start;
  if (start === 0 || (stored > 0 && !times.streaming)) return stored;
  const elapsed = times.now() - start;
  return elapsed >= 0 ? elapsed : stored;
}

/** Some rows count in seconds. */
function epochMs(time: MaybeMs): number {
  if (!time || time < 0) return 0;
  // Seconds become milliseconds: 1700000000 gives 1700000000000.
  return time >= 1e9 && time < 1e12 ? time * 1000 : time;
}

export function formatElapsed(ms: number): string {
  // Rounded before the split, so 59600 ms gives 1 minute and 0 seconds, not 60 seconds.
  const totalSeconds = Math.max(0, Math.round(ms / 1000));
  const [minutes, seconds] = [Math.floor(totalSeconds / 60), totalSeconds % 60];
  const rest = formatSeconds(seconds);
  return minutes === 0 ? rest : `${formatMinutes(minutes)} ${rest}`;
}

export function workedLabel(ms: MaybeMs): string {
  const duration = formatElapsed(ms ?? 0);
  return ms && ms > 0 ? t`Worked for ${duration}` : t`Worked`;
}

export function workingLabel(ms: MaybeMs): string {
  const duration = formatElapsed(ms ?? 0);
  return ms && ms > 0 ? t`Working for ${duration}` : t`Working`;
}
