import { i18n } from "../../../locale/i18n.ts";

const characters = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** The first character as a reader sees it: an emoji made of many code units is one. */
export function firstCharacter(text: string): string {
  return characters.segment(text).containing(0)?.segment ?? "";
}

/** What stands for a name without a picture. A Turkish page makes "İ" of "i". */
export function initialOf(name: string): string {
  return firstCharacter(name.trim()).toLocaleUpperCase(i18n.locale) || "?";
}
