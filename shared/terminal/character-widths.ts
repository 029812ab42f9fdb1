/** From here on a table in memory would be large, and its characters are rare or all wide. */
const firstRare = 0x20000;

const joined = /(?!\u00ad)[\p{Mn}\p{Me}\p{Cf}\u1160-\u11ff]/u;
const wide =
  /[\u1100-\u115f\u2329\u232a\u2e80-\u303e\u3040-\ua4cf\ua960-\ua97c\uac00-\ud7a3\uf900-\ufaff\ufe10-\ufe19\ufe30-\ufe6b\uff01-\uff60\uffe0-\uffe6\u{16fe0}-\u{18d08}\u{1aff0}-\u{1b2ff}\u{1f200}-\u{1f265}\u{20000}-\u{3fffd}]|(?![\u{1f1e6}-\u{1f1ff}])\p{Emoji_Presentation}/u;

const unknownWidth = 3;
const known = new Uint8Array(firstRare).fill(unknownWidth);

/**
 * How many columns each character takes in a terminal, as the programs in it reckon. The emulators' own table is older
 * than most emoji: a line with one would be drawn and edited in the wrong place.
 */
export const characterWidths = {
  version: "with emoji",

  wcwidth(codePoint: number): 0 | 1 | 2 {
    if (codePoint < 32) return 0;
    if (codePoint < 127) return 1;
    const width = known[codePoint] ?? measure(codePoint);
    if (width !== unknownWidth) return width as 0 | 1 | 2;
    known[codePoint] = measure(codePoint);
    return known[codePoint] as 0 | 1 | 2;
  },

  /** In the emulators' form: the width above one bit that says whether the character joins the one before it. */
  charProperties(codePoint: number, preceding: number): number {
    const width = characterWidths.wcwidth(codePoint);
    const precedingWidth = (preceding >> 1) & 3;
    const isJoined = width === 0 && precedingWidth > 0;
    return isJoined ? (precedingWidth << 1) | 1 : width << 1;
  },
};

function measure(codePoint: number): 0 | 1 | 2 {
  if (codePoint < 0xa0) return 0;
  const character = String.fromCodePoint(codePoint);
  if (joined.test(character)) return 0;
  return wide.test(character) ? 2 : 1;
}
