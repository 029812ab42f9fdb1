import { formatTimeField, parseTimeField } from "#shared/runtime/control/automations/build-cron.ts";

/** As the platform's date input has it: "2026-03-05". */
export function dayText(time: number): string {
  const date = new Date(time);
  const fields = [date.getMonth() + 1, date.getDate()].map((n) => String(n).padStart(2, "0"));
  return [String(date.getFullYear()).padStart(4, "0"), ...fields].join("-");
}

/** As the platform's time input has it: "09:41". */
export function clockText(time: number): string {
  const date = new Date(time);
  return formatTimeField(date.getHours(), date.getMinutes());
}

/** Null until the text is a whole date. */
export function onDay(time: number, text: string): number | null {
  const [year, month, day] = text.split("-").map(Number);
  if (!year || !month || !day) return null;
  return new Date(time).setFullYear(year, month - 1, day);
}

/** Null until the text is a whole time. */
export function atClock(time: number, text: string): number | null {
  const clock = parseTimeField(text);
  return clock && new Date(time).setHours(clock.hour, clock.minute, 0, 0);
}
