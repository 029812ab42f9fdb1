/** Markup that hardly anything but markdown has: a link, a box, bold words, the line below the head of a table. */
const clearSigns = [
  /(?<![\w\])])\[[^\]\n]+\]\([^\s()]+\)/,
  /^\s*[-*+] \[[ xX]\] /,
  /(?<![\w*])\*\*[^\s*]([^*]*[^\s*])?\*\*(?![\w*])/,
  /^ {0,3}\|?( *:?-{3,}:? *\|)+( *:?-+:?)? *$/,
];

/** What other texts have as well: a heading, an item, a quote, the row of a table, words in italics or as code. */
const commonSigns = [
  /^ {0,3}(#{1,6} \S|[-*+] \S|\d{1,3}[.)] \S|> \S|\|.*\|)/,
  /(?<!\w)(`[^`]+`|_[^\s_][^_]*_(?!\w))/,
];

/**
 * How lines of code, of settings and of a program's output look. Built scripts have very long ones, so the end of a line
 * is looked for once, and not from each sign.
 */
const codeSigns = [
  /[{}([]\s*$|^(?=.*\)\s*:?$).*\w\(/,
  // The clauses of a contract end so as well. A statement has other signs, too, or no more than two words.
  /^(?=.*;\s*$)(.*([a-zA-Z]\(|[={}<>_\\])|\s*([A-Z]{2,} |[a-z][\w:+-]*( [\w:.]+)?;))/,
  // Databases take their words in small letters, too.
  /^\s*(select (\S+, )*\S+ from|insert into|delete from|(create|alter|drop) table) .*;\s*$/,
  /^\s*([})\]<]|\/\/|\/\*|\*\/|#!|--\w|>>> )|^\s+\*( |$)/,
  // Words on both sides may as well be those of a glossary, or of a chat.
  /^(?![\p{L}'’-]+ ?[=:]( [\p{L}\p{M}'’(/-]+[.,;)!?]*)+ *$)\s*(["'\w$.-]+\s*[:+|]?=|["'a-z$.][\w$.-]*["']?\s*:( |$))/u,
  /^\s*(import|from|def|class|if|elif|else|for|while|return|try|with|function|const|let|var|export|echo|fi|done|case)\b.*[:;()"'=]/,
  /^(diff --git|index \w|@@ |[+-]{3} \S|[\w.@~:/-]+[$#%] )/,
  // Columns. Word processors have a tab behind "1.", "a)" and "•" as well.
  /[^\s.)•·–-]( {3,}|\t+)\S/,
];

/** Who copies from a terminal begins with a command. */
const prompt = /^\s*(\S+@\S+[$#%]|[$%]) [a-z./]/;

const hasOne = (signs: readonly RegExp[], line: string) => signs.some((sign) => sign.test(line));

/** As what a text was written that comes without a word about it. Where it may as well be code, it is no markdown. */
export function kindOfText(text: string): "markdown" | "code" | "words" {
  const lines = text.split(/\r\n?|\n/).filter((line) => line.trim());
  if (prompt.test(lines[0] ?? "")) return "code";
  let [clear, common, code] = [0, 0, 0];
  let isFenced = false;
  for (const [index, line] of lines.entries()) {
    const isFence = /^\s*(```|~~~)/.test(line);
    if (isFence) isFenced = !isFenced;
    // Headings don't follow each other line by line, as comments do.
    const isRemark = [line, lines[index + 1] ?? lines[index - 1] ?? ""].every((one) =>
      /^\s*#( |$)/.test(one),
    );
    if (isFence || hasOne(clearSigns, line)) clear++;
    else if (isFenced) continue;
    else if (isRemark) code++;
    else if (/^(#{1,6} |\||\d{1,3}[.)] )/.test(line)) common++;
    else if (hasOne(codeSigns, line)) code++;
    else if (hasOne(commonSigns, line)) common++;
  }
  const share = code / lines.length;
  if (clear > 0 ? share <= 0.5 : common > 0 && share <= 0.15) return "markdown";
  // Paragraphs lose the blanks before their lines. Those of a book are longer, and can do without.
  const isDrawn = lines.some((line) => /^( {2}|\t)/.test(line)) && lines.every(isShort);
  return share > 0.25 || isDrawn ? "code" : "words";
}

const isShort = ({ length }: string) => length <= 120;
