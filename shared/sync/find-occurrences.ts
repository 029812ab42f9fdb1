import { foldLetters, signVariants, vowelSigns } from "../fold-letters.ts";
import type { TextRange } from "./markdown/nodes.ts";

/** One letter or sign, or several that also come as one, as "ss" and "fi". */
let anyPart: RegExp | null = null;

/**
 * Finds a text by the rule of `foldLetters`, and where it stands: a pattern goes through a large text many times
 * quicker than its letters are folded, which also moves them. `between` are signs that may part the letters.
 */
export function searchPattern(text: string, between = ""): RegExp {
  const variants = signVariants();
  anyPart ??= partPattern([...variants.keys()].filter(isSeveral));
  const typed = new Map<string, string>();
  // What isn't known to stand for several signs, as "㎡" for "m2", is found as it is.
  const plain = Array.from(text.normalize("NFC"), (sign) => {
    const folded = foldLetters(sign);
    if (isSeveral(folded) && !variants.has(folded)) return sign;
    const forms = (variants.get(folded) ?? folded) + (typed.get(folded) ?? "");
    if (!forms.includes(sign)) typed.set(folded, (typed.get(folded) ?? "") + sign);
    return folded;
  });
  const gap = `[\\u0300-\\u036f\\u00ad${vowelSigns}${between}]*`;
  const anyForm = (part: string, next = "") => {
    const capital = part.toUpperCase();
    const forms = variants.get(part) ?? (isSeveral(capital) ? part : part + capital);
    // Two gaps with an accent between them would share very many accents in all ways.
    // Also as it was typed: only common signs are among the variants, and not "ℝ".
    return `[${escaped(forms + (typed.get(part) ?? ""))}]${isAccent.test(next) ? "" : gap}`;
  };
  const source = plain
    .join("")
    .normalize("NFC")
    .replace(anyPart, (part) => {
      // Some files and keyboards write a letter and its accent one by one.
      const apart = [...part.normalize("NFD")];
      const whole = anyForm(part);
      return apart.length > 1
        ? `(?:${whole}|${apart.map((one, index) => anyForm(one, apart[index + 1])).join("")})`
        : whole;
    });
  return new RegExp(source || text, "gu");
}

function partPattern(several: string[]): RegExp {
  const longestFirst = several.sort((a, b) => b.length - a.length);
  return new RegExp(`${longestFirst.map(escaped).join("|")}|.`, "gsu");
}

const isAccent = /^[\u0300-\u036f]/;

const isSeveral = (text: string) => [...text].length > 1;

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, "\\$&");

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
