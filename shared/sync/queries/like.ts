import { foldLetters, letterVariants } from "../../fold-letters.ts";
import { type Fragment, fragment, type Maybe } from "./sql.ts";

/** SQLite refuses patterns of more than 50,000 bytes, and a letter with its variants takes some 150. */
const maxLetters = 200;

/**
 * `LIKE` with `\` for the escape sign, for which all letters with the same base are one, and not only ASCII's cases.
 * SQLite compares each letter with all variants, which takes several times as long as its own `LIKE`. So only texts
 * that have such a variant, and with it more bytes than letters, are compared in this way.
 */
export function isLike(text: Fragment, pattern: Maybe): Fragment | null {
  if (!pattern) return null;
  const folded = foldLetters(pattern);
  let letters = 0;
  const glob = folded.replace(/\\(.)|./gsu, (sign, escaped?: string) => {
    if (!escaped && sign === "%") return "*";
    if (!escaped && sign === "_") return "?";
    const letter = escaped ?? sign;
    if (/[\p{L}\p{N}]/u.test(letter)) {
      return ++letters > maxLetters ? "?" : `[${letterVariants(letter)}]`;
    }
    return /[*?[]/.test(letter) ? `[${letter}]` : letter;
  });
  const spelled = folded.includes("ss") ? fragment`replace(${text}, 'ß', 'ss')` : text;
  return fragment`(${text} LIKE ${folded} ESCAPE '\\'
    OR (octet_length(${text}) > length(${text}) AND ${spelled} GLOB ${glob}))`;
}
