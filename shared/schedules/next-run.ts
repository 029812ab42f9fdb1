import { Cron } from "croner";

/** In the device's time zone, unless another is given. Null for a schedule that never comes due, or is none. */
export function nextRunTime(
  expression: string,
  now: number,
  timezone?: string | null,
): number | null {
  return timeOf(expression, timezone, (schedule) => schedule.nextRun(new Date(now)));
}

/** The same for the last time that has passed. */
export function lastRunTime(
  expression: string,
  now: number,
  timezone?: string | null,
): number | null {
  return timeOf(expression, timezone, (schedule) => schedule.previousRuns(1, new Date(now))[0]);
}

/** When something is due that happens once. Without an offset it is written in this time zone. Null for what is no time. */
export function singleRunTime(time: string, timezone?: string | null): number | null {
  try {
    return new Cron(time, { timezone: timezone || undefined }).getOnce()?.getTime() ?? null;
  } catch {
    return null;
  }
}

function timeOf(
  expression: string,
  timezone: string | null | undefined,
  pick: (schedule: Cron) => Date | null | undefined,
): number | null {
  // The library also reads dates, "@daily", and seconds as a sixth field.
  if (expression.trim().split(/\s+/).length !== 5) return null;
  try {
    return pick(new Cron(expression, { timezone: timezone || undefined }))?.getTime() ?? null;
  } catch {
    return null;
  }
}
