import { byLanguage } from "./page-language.ts";

/** The compiler does not know it yet, and older browsers have it as a field. */
type WeekLocale = Intl.Locale & Partial<Record<"weekInfo", Week> & { getWeekInfo(): Week }>;
type Week = { firstDay: number };

/** The days of a week in the reader's order, each as `Date` counts it: 0 is Sunday. */
export const weekdays = byLanguage((locale) => {
  const found = new Intl.Locale(locale) as WeekLocale;
  const { firstDay } = found.getWeekInfo?.() ?? found.weekInfo ?? { firstDay: 7 };
  return Array.from({ length: 7 }, (_, place) => (firstDay + place) % 7);
});

/** From Sunday on: "Monday", or "Mon". */
export const weekdayNames = {
  long: byLanguage((locale) => namesOfDays(locale, "long")),
  short: byLanguage((locale) => namesOfDays(locale, "short")),
};

function namesOfDays(locale: string, weekday: "long" | "short"): readonly string[] {
  const format = new Intl.DateTimeFormat(locale, { weekday });
  // A week that begins with a Sunday.
  return Array.from({ length: 7 }, (_, day) => format.format(new Date(2026, 2, 1 + day)));
}
