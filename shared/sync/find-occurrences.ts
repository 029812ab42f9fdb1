import { foldLetters, letterVariants } from "../fold-letters.ts";
import type { TextRange } from "./markdown/nodes.ts";

/**
 * Finds a text by the rule of `foldLetters`, and where it stands: a pattern goes through a large text many times
 * quicker than its letters are folded, which also moves them. `between` are signs that may part the letters.
 */
export function searchPattern(text: string, between = ""): RegExp {
  const composed = text.normalize("NFC").replace(/[\u0300-\u036f]+/g, "");
  const folded = composed.replace(/[\p{L}\p{Nd}]/gu, (letter) => {
    const plain = foldLetters(letter);
    return plain === "ss" || [...plain].length === 1 ? plain : letter;
  });
  const gap = `[\\u0300-\\u036f${between}]*`;
  const variant = (letter: string) => `[${letter}${letterVariants(letter)}]${gap}`;
  const source = folded.replace(/ss|[\p{L}\p{Nd}]|[\\^$.*+?()[\]{}|]/gu, (part) => {
    if (part === "ss") return `(?:[${letterVariants(part)}]|${variant("s")}${variant("s")})`;
    if (!/[\p{L}\p{Nd}]/u.test(part)) return `\\${part}`;
    // Some files and keyboards write a letter and its accent one by one.
    const apart = [...part.normalize("NFD")];
    return apart.length > 1 ? `(?:${variant(part)}|${apart.map(variant).join("")})` : variant(part);
  });
  return new RegExp(source, "gu");
}

let last = { term: "", pattern: /(?:)/gu };

/** Where the trimmed query stands in a text, whatever its letters' case and accents; no two places overlap. */
export function findOccurrences(text: string, query: string): TextRange[] {
  const term = query.trim();
  if (!term) return [];
  if (last.term !== term) last = { term, pattern: searchPattern(term) };
  return Array.from(text.matchAll(last.pattern), ({ 0: found, index }) => ({
    start: index,
    end: index + found.length,
  }));
}
