import type MarkdownIt from "markdown-it";

/**
 * Other programs draw it, as "$…$" or "\(…\)". Between prices, as in "$5 to $6", stand blanks, letters, digits, the
 * signs of bold words or an address. Mere words in "\(…\)" are in escaped brackets.
 */
export const formula =
  /(?<![\p{L}\p{N}$])(\$\$?)(?![\s$])(?:\\.|\*(?!\*)|(?!:\/\/)[^$`*\\\n])+(?<!\s)\1(?![\p{L}\p{N}$])|\\\((?![\p{L}\s,.;:'’-]{2,}\\\))(?:\\[^()\n]|(?!:\/\/)[^`\\\n])+\\\)/u;

/** Has lines of its own, or blanks inside: "\[1\]" and "\[ \]" are escaped brackets. */
export const shownFormula =
  /\$\$\n(?:\\[^$]|(?!:\/\/)[^$`\\])+\$\$|\\\[\s(?!\s*\\\])(?:\\[^[\]]|(?!:\/\/)[^`\\])+(?<=\s)\\\]/u;

/** Each of its signs stays as it is written. */
export function keepFormulas(parser: InstanceType<typeof MarkdownIt>, kind: RegExp) {
  const formulaHere = new RegExp(kind, "uy");
  parser.inline.ruler.before("escape", "formula", (state, isSilent) => {
    formulaHere.lastIndex = state.pos;
    const [found] = formulaHere.exec(state.src) ?? [];
    if (!found) return false;
    // A plain text could hold an address.
    const content = found.replace(/\s*\n\s*/g, " ");
    if (!isSilent) Object.assign(state.push("text_special", "", 0), { content });
    state.pos += found.length;
    return true;
  });
}
