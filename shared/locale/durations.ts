import { i18n } from "./i18n.ts";
import { byLanguage, speaksEnglish } from "./page-language.ts";

type Unit = "second" | "minute" | "hour" | "day" | "week";

/** Only the English forms can still be told apart when they are this short. */
export function shortestStyle(): "narrow" | "short" {
  return speaksEnglish() ? "narrow" : "short";
}

/** Japanese writes "5分前", but its formats put a blank behind the number. */
export function withUnit(text: string): string {
  return i18n.locale === "ja" ? text.replace(/\s/g, "") : text;
}

/** Writes amounts of a unit as "5m". */
export function unitFormat(unit: Unit, decimals = 0): (amount: number) => string {
  const format = byLanguage(
    (locale) =>
      new Intl.NumberFormat(locale, {
        style: "unit",
        unit,
        unitDisplay: shortestStyle(),
        minimumFractionDigits: decimals,
        maximumFractionDigits: decimals,
        useGrouping: false,
      }),
  );
  return (amount) => withUnit(format().format(amount));
}

export const formatSeconds = unitFormat("second");
export const formatMinutes = unitFormat("minute");
export const formatHours = unitFormat("hour");
