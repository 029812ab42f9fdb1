import { byLanguage } from "./page-language.ts";

const collator = byLanguage((locale) => new Intl.Collator(locale));
const listFormat = byLanguage((locale) => new Intl.ListFormat(locale));

/** Orders texts for readers. Keys that no reader sees need no language. */
export function compareTexts(one: string, other: string): number {
  return collator().compare(one, other);
}

/** "Mona, Ben, and Cleo". */
export function formatList(items: readonly string[]): string {
  return listFormat().format(items);
}
