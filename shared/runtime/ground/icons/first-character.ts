const characters = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** The first character as a reader sees it: an emoji made of many code units is one. */
export function firstCharacter(text: string): string {
  return characters.segment(text).containing(0)?.segment ?? "";
}
