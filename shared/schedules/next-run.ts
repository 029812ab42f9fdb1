import { Cron } from "croner";

/** In the device's time zone, unless another is given. Null for a schedule that never comes due, or is none. */
export function nextRunTime(
  expression: string,
  now: number,
  timezone?: string | null,
): number | null {
  // The library also reads dates, "@daily", and seconds as a sixth field.
  if (expression.trim().split(/\s+/).length !== 5) return null;
  try {
    const schedule = new Cron(expression, { timezone: timezone || undefined });
    return schedule.nextRun(new Date(now))?.getTime() ?? null;
  } catch {
    return null;
  }
}
