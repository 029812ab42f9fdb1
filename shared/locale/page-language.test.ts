/*
 * Checks that dates, numbers, lists and weekday names follow the active language, and that the
 * device's region counts only where it fits. The expected texts rest on the engine's locale data,
 * so the comparison is loosened where that data may differ. The hook after each test returns to
 * English, the language in which the next one begins.
 */
import { autorun } from "mobx";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { activateLocale } from "./catalogs.ts";
import {
  formatClockTime,
  formatMonthDay,
  formatShortDate,
  formatTwelveHourTime,
} from "./date-texts.ts";
import { compareTexts, formatList } from "./lists.ts";
import { formatCount, formatPercent, formatSize } from "./number-texts.ts";
import { regionalLocale } from "./page-language.ts";
import { weekdayNames, weekdays } from "./weekdays.ts";

/**
 * Month 11 is December. The moment is made in local time, so it reads 21:41 in whatever time zone
 * the tests run.
 */
const moment = new Date(2026, 11, 26, 21, 41).getTime();

const texts = () => [
  formatShortDate(moment),
  formatClockTime(moment),
  formatTwelveHourTime(9, 5),
  formatSize(1.5 * 1024 ** 2),
  formatCount(12_345),
  formatPercent(45),
  formatList(["A", "B", "C"]),
  weekdays()
    .map((day) => weekdayNames.short()[day])
    .join(" "),
];

afterEach(() => activateLocale("en"));

test.each([
  ["en", "Dec 26, 2026", "9:41 PM", "9:05 AM", "1.5 MB", "12,345", "45%", "A, B, and C", "Sun Mon"],
  ["de", "26. Dez. 2026", "21:41", "09:05", "1,5 MB", "12.345", "45 %", "A, B und C", "Mo Di"],
  ["ja", "2026年12月26日", "21:41", "9:05", "1.5 MB", "12,345", "45%", "A、B、C", "日 月"],
  ["ru", "26 дек. 2026 г.", "21:41", "09:05", "1,5 МБ", "12 345", "45 %", "A, B и C", "пн вт"],
  ["hi", "26 दिस॰ 2026", "9:41 pm", "9:05 am", "1.5 MB", "12,345", "45%", "A, B, और C", "रवि सोम"],
])("the page in %s writes %s, %s and %s", async (language, ...expected) => {
  await activateLocale(language);
  // Blanks differ between versions of the data that the engine brings.
  const written = texts().map((text) => text.replace(/\s/g, " "));
  // Each text is cut to the length of what is expected, so only its beginning counts. That is why
  // two weekdays can stand for the whole week.
  expect(written.map((text, index) => text.slice(0, expected[index]?.length))).toEqual(expected);
});

// Hong Kong implies the traditional script. A page in simplified Chinese therefore keeps its own
// locale there, while one in "zh-Hant" takes the device's.
test.each([
  ["en", "en-GB", "en-GB"],
  ["en", "de-DE", "en"],
  ["de", "en-US", "de"],
  ["zh-Hant", "zh-HK", "zh-HK"],
  ["zh-Hans", "zh-HK", "zh-Hans"],
])("a page in %s writes on a device in %s as %s do", (language, device, locale) => {
  expect(regionalLocale(language, device)).toBe(locale);
});

test("what shows a date or sorts names follows the language", async () => {
  const names = ["Ö10", "Z", "Ö9", "O"];
  const seen: string[] = [];
  onTestFinished(
    autorun(() => {
      // Runs once at the start, in English, and again after each switch, since the formats and the
      // collator read the observed locale. The order of names is alike in all three languages; the
      // date shows the change.
      seen.push(`${formatMonthDay(moment)} ${names.toSorted(compareTexts).join("")}`);
    }),
  );
  await activateLocale("tr");
  await activateLocale("de");
  expect(seen).toEqual(["Dec 26 OÖ9Ö10Z", "26 Ara OÖ9Ö10Z", "26. Dez. OÖ9Ö10Z"]);
});
