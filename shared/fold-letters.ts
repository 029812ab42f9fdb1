/** Lower case without accents, in which "Café" and "cafe" are the same. */
export function foldLetters(text: string): string {
  const bare = text.normalize("NFD").replace(/[\u0300-\u036f]/g, "");
  // Composed again: the syllables of Korean fall apart too.
  return bare.normalize("NFC").toLowerCase();
}

/** The letters with accents and capitals: Latin, Greek and Cyrillic, and the second blocks of the first two. */
const letterRanges = [
  [0x41, 0x52f],
  [0x1e00, 0x1fff],
] as const;

let variants: Map<string, string> | null = null;

/** All letters that are folded to the same one as this, as "eéÈ…". */
export function letterVariants(letter: string): string {
  variants ??= collectVariants();
  const folded = foldLetters(letter);
  return variants.get(folded) ?? [...new Set([letter, folded, letter.toUpperCase()])].join("");
}

function collectVariants(): Map<string, string> {
  const found = new Map<string, string>();
  for (const [first, last] of letterRanges) {
    for (let code = first; code <= last; code++) {
      const letter = String.fromCharCode(code);
      if (!/\p{L}/u.test(letter)) continue;
      const folded = foldLetters(letter);
      found.set(folded, (found.get(folded) ?? "") + letter);
    }
  }
  return found;
}
