import { byLanguage } from "./page-language.ts";

const collator = byLanguage((locale) => new Intl.Collator(locale, { numeric: true }));
const listFormat = byLanguage((locale) => new Intl.ListFormat(locale));

/** Orders texts for readers, "Chapter 2" before "Chapter 10". Keys that no reader sees need no language. */
export function compareTexts(one: string, other: string): number {
  return collator().compare(one, other);
}

const comma = byLanguage((locale) => {
  const [, between] = new Intl.ListFormat(locale).formatToParts(["1", "2", "3"]);
  return between?.value ?? ", ";
});

/** "Mona, Ben, Cleo", with the comma of the language. */
export function joinList(items: readonly string[]): string {
  return items.join(comma());
}

/** "Mona, Ben, and Cleo". */
export function formatList(items: readonly string[]): string {
  return listFormat().format(items);
}
