/*
 * Writes counts, percentages and byte sizes in the page's language. The formats are kept by
 * `byLanguage` and fetched anew at each use, so a switch of language needs no clearing here.
 */
import { t } from "@lingui/core/macro";
import { byLanguage } from "./page-language.ts";

const unitStep = 1024;

const countFormat = byLanguage((locale) => new Intl.NumberFormat(locale));
const percentFormat = byLanguage((locale) => new Intl.NumberFormat(locale, { style: "percent" }));
/**
 * Keeps one decimal even for whole numbers and never groups, so 3072 becomes "3072.0" in English.
 */
const tenthsFormat = byLanguage(
  (locale) =>
    new Intl.NumberFormat(locale, {
      minimumFractionDigits: 1,
      maximumFractionDigits: 1,
      useGrouping: false,
    }),
);

const signs = byLanguage((locale) => {
  // Austrians part thousands by a point only in sums of money, which most typed ones are.
  const money = new Intl.NumberFormat(locale, { style: "currency", currency: "EUR" });
  // The sample is large enough to show a group sign and has a decimal: German yields "." and ",".
  // A sign that the locale does not write becomes an empty text.
  const found = money.formatToParts(12_345.6);
  const signOf = (wanted: string) => found.find(({ type }) => type === wanted)?.value ?? "";
  return { decimal: signOf("decimal"), group: signOf("group") };
});

/** What stands before decimals, and between thousands. */
export function numberSigns(): { decimal: string; group: string } {
  return signs();
}

/** "12,345". */
export function formatCount(count: number): string {
  return countFormat().format(count);
}

/** "45%". */
export function formatPercent(percent: number): string {
  // The percent style multiplies by 100 itself, so 45 goes in as 0.45.
  return percentFormat().format(percent / 100);
}

/** "1.5", also "2.0". */
export function formatTenths(value: number): string {
  return tenthsFormat().format(value);
}

/** "1.5 MB", of so many bytes. */
export function formatSize(bytes: number): string {
  if (bytes < unitStep) return t`${bytes} B`;
  // The unit is also the power of 1024 to divide by: 1536 bytes give unit 1 and "1.5". Larger
  // sizes stay at 3.
  const unit = bytes < unitStep ** 2 ? 1 : bytes < unitStep ** 3 ? 2 : 3;
  const size = formatTenths(bytes / unitStep ** unit);
  if (unit === 1) return t`${size} KB`;
  return unit === 2 ? t`${size} MB` : t`${size} GB`;
}
