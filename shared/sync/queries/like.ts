import { foldLetters } from "../../fold-letters.ts";
import { type Fragment, fragment, type Maybe } from "./sql.ts";

/**
 * `LIKE` with `\` for the escape sign, by the rule of `foldLetters`. Only texts that have more bytes than letters are
 * folded: for all others SQLite's own `LIKE` does, which is many times as fast.
 */
export function isLike(text: Fragment, pattern: Maybe): Fragment | null {
  if (!pattern) return null;
  const folded = foldLetters(pattern);
  return fragment`(${text} LIKE ${folded} ESCAPE '\\' OR (octet_length(${text}) > length(${text})
    AND fold_letters(${text}) LIKE ${folded} ESCAPE '\\'))`;
}
