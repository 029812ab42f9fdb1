import { byLanguage } from "#shared/locale/page-language.ts";

/** A provider's description without its links and marks; empty when nothing else is in it. */
export function cleanModelDescription(description: string | null): string {
  return (description ?? "")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/https?:\/\/\S+/g, "")
    .replace(/`([^`]+)`/g, "$1")
    .split(/[\r\n]+/)
    .map((line) => line.replace(/[ \t]{2,}/g, " ").trim())
    .filter((line) => line && !/^learn more in ./i.test(line))
    .join("\n\n");
}

const shortFormat = byLanguage(
  (locale) => new Intl.NumberFormat(locale, { notation: "compact", maximumSignificantDigits: 3 }),
);

/** A context window in short, as "128K"; null where it is not known. */
export function tokenCountLabel(count: number | null): string | null {
  if (!count || count <= 0) return null;
  const step = count >= 1_000_000 ? 100_000 : count >= 1_000 ? 1_000 : 1;
  return shortFormat().format(Math.round(count / step) * step);
}
