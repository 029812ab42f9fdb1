/** Letters that Unicode does not take apart, though people type them without their stroke. */
const plainLetters: Record<string, string> = { ı: "i", ß: "ss", đ: "d", ł: "l", ø: "o", ς: "σ" };

/**
 * Lower case without accents, in which "Café" and "cafe" are the same. So are "i", "İ", "ı" and "I", which are two
 * letters in Turkish, "ß" and "ss", and the wide forms of East Asian keyboards and the usual ones. "й" and "ї" stay
 * letters of their own.
 */
export function foldLetters(text: string): string {
  if (!/[\u0080-\uffff]/.test(text)) return text.toLowerCase();
  const bare = text.normalize("NFKD").replace(/[\u0300\u0301]|(?<![иі])[\u0302-\u036f]/gi, "");
  const small = bare.toLowerCase().replace(/[ıßđłøς]/g, (letter) => plainLetters[letter] ?? letter);
  // Composed again: the syllables of Korean fall apart too.
  return small.normalize("NFC");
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

/** The letters and digits with accents, capitals or wide forms: Latin, Greek and Cyrillic, and Katakana. */
const letterRanges = [
  [0x30, 0x52f],
  [0x1e00, 0x1fff],
  [0x30a1, 0x30fa],
  [0xff10, 0xff9f],
] as const;

let variants: Map<string, string> | null = null;

/** All letters that are folded to the same one as this, as "eéÈ…". */
export function letterVariants(letter: string): string {
  variants ??= collectVariants();
  const folded = foldLetters(letter);
  const known = variants.get(folded);
  if (known) return known;
  // A sign for two letters, as "ﬁ", has no others.
  const others = [folded, letter.toUpperCase()].filter((one) => [...one].length === 1);
  return [...new Set([letter, ...others])].join("");
}

function collectVariants(): Map<string, string> {
  const found = new Map<string, string>();
  for (const [first, last] of letterRanges) {
    for (let code = first; code <= last; code++) {
      const letter = String.fromCharCode(code);
      if (!/[\p{L}\p{N}]/u.test(letter)) continue;
      const folded = foldLetters(letter);
      if (folded) found.set(folded, (found.get(folded) ?? "") + letter);
    }
  }
  return found;
}
