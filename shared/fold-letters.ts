/**
 * What Unicode leaves as it is, though people type it otherwise: letters with a stroke, and the quotes and hyphens that
 * text programs put in. A soft hyphen shows only where a line ends.
 */
const plainSigns: Record<string, string> = {
  ...{ ı: "i", ß: "ss", đ: "d", ł: "l", ø: "o", ς: "σ", "−": "-", "–": "-" },
  ...{ "‘": "'", "’": "'", "‚": "'", ʼ: "'", "“": '"', "”": '"', "„": '"', "‐": "-", "\u00ad": "" },
  ...{ "׳": "'", "״": '"', "־": "-" },
};
const typedOtherwise = new RegExp(`[${Object.keys(plainSigns).join("")}]`, "g");

/** Hebrew and Arabic are mostly typed without: vowels, the hamza on a letter, and the line that stretches a word. */
export const vowelSigns = "\\u0591-\\u05bd\\u05bf-\\u05c7\\u0640\\u064b-\\u065f\\u0670";

/** Without the flag for both cases, by which the accent U+0345 would be the letter "ι". */
const accents = new RegExp(`[\\u0300\\u0301${vowelSigns}]|(?<![иіИІ])[\\u0302-\\u036f]`, "g");

/**
 * Lower case without accents, in which "Café" and "cafe" are the same. So are "i", "İ", "ı" and "I", which are two
 * letters in Turkish, "ß" and "ss", the wide forms of East Asian keyboards and the usual ones, and all kinds of quotes
 * and blanks. "й" and "ї" stay letters of their own. This alone says what is alike, wherever something is searched.
 */
export function foldLetters(text: string): string {
  return text.replace(/[\u0080-\uffff]+/g, foldSigns).toLowerCase();
}

/** What single signs are folded to: a search folds thousands of names with each key, and most have few of these. */
const foldedSigns = new Map<string, string>();

function foldSigns(signs: string): string {
  const known = foldedSigns.get(signs);
  if (known !== undefined) return known;
  // Anybody may have written it, and to sort very many accents of one letter takes hours.
  const short = signs.replace(/(\p{M}{20})\p{M}+/gu, "$1");
  const bare = short.normalize("NFKD").replace(accents, "");
  const small = bare.toLowerCase().replace(typedOtherwise, (sign) => plainSigns[sign] ?? sign);
  // Composed again: the syllables of Korean fall apart too.
  const folded = small.normalize("NFC");
  if (signs.length === 1) foldedSigns.set(signs, folded);
  return folded;
}

/** Folds the text of each row once, for lists that are searched with each key. A changed row is another object. */
export function keepFolded<Row extends object>(textOf: (row: Row) => string) {
  const known = new WeakMap<Row, string>();
  return (row: Row): string => {
    const kept = known.get(row);
    if (kept !== undefined) return kept;
    const text = foldLetters(textOf(row));
    known.set(row, text);
    return text;
  };
}

/**
 * Latin, Greek, Cyrillic, Hebrew, Arabic and Kana, blanks and quotes, and with "ﬁ" and "㈱" what one sign holds of
 * several: all that has other forms in common texts.
 */
const signRanges = [
  [0x20, 0x52f],
  [0x5be, 0x5f4],
  [0x621, 0x64a],
  [0x1e00, 0x209c],
  [0x2212, 0x2212],
  [0x3000, 0x3000],
  [0x3099, 0x30fa],
  [0x3220, 0x3243],
  [0xfb00, 0xfb06],
  [0xff01, 0xff9f],
] as const;

let variants: Map<string, string> | null = null;

/** By what they are folded to, which may be several letters: "e" has "eéÈ…", and "ss" has "ß". */
export function signVariants(): ReadonlyMap<string, string> {
  variants ??= collectVariants();
  return variants;
}

function collectVariants(): Map<string, string> {
  const found = new Map<string, string>();
  for (const [first, last] of signRanges) {
    for (let code = first; code <= last; code++) {
      const sign = String.fromCharCode(code);
      const folded = foldLetters(sign);
      if (folded) found.set(folded, (found.get(folded) ?? "") + sign);
    }
  }
  return found;
}
