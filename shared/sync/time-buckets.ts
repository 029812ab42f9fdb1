const dayMs = 86_400_000;

/** The month of an instant in universal time, such as "2026-03". */
export function monthBucket(time: number): string {
  return new Date(time).toISOString().slice(0, 7);
}

/** The week of an instant in universal time, named by the date of its Monday: "2026-03-09". */
export function weekBucket(time: number): string {
  const daysSinceMonday = (new Date(time).getUTCDay() + 6) % 7;
  return new Date(time - daysSinceMonday * dayMs).toISOString().slice(0, 10);
}
