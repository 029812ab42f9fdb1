import { t } from "@lingui/core/macro";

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
  if (start > 0 && end >= start) return end - start;
  if (start === 0 || (stored > 0 && !times.streaming)) return stored;
  const elapsed = times.now() - start;
  return elapsed >= 0 ? elapsed : stored;
}

/** Some rows count in seconds. */
function epochMs(time: MaybeMs): number {
  if (!time || time < 0) return 0;
  return time >= 1e9 && time < 1e12 ? time * 1000 : time;
}

export function formatElapsed(ms: number): string {
  const totalSeconds = Math.max(0, Math.round(ms / 1000));
  const [minutes, seconds] = [Math.floor(totalSeconds / 60), totalSeconds % 60];
  return minutes === 0 ? t`${totalSeconds}s` : t`${minutes}m ${seconds}s`;
}

export function workedLabel(ms: MaybeMs): string {
  return ms && ms > 0 ? t`Worked for ${formatElapsed(ms)}` : t`Worked`;
}

export function workingLabel(ms: MaybeMs): string {
  return ms && ms > 0 ? t`Working for ${formatElapsed(ms)}` : t`Working`;
}
