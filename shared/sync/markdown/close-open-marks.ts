/** The head of a table reads as a paragraph until the whole rule under it is there. */
const tableHead = /^\|[^\n]*(?:\n[ |:-]*)?$/;

/** A link or picture whose address, or its name, has not ended yet. */
const unfinishedLink =
  /(!?)\[([^[\]]*)(?:\](?:\((?:[^()]|\([^()]*\))*(?:\([^()]*)?|\[[^[\]]*)?)?$/y;

/** A link in two parts, whose address stands elsewhere. */
const namedLink = /\[[^[\]]*\]\[[^[\]]*\]/y;

/** The first letters of a line break that is written as a tag. */
const unfinishedBreak = /<br?\s*\/?$/i;

/** Japanese, Chinese and Korean have no blank between a mark and the next word. */
export const eastAsian = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}]/u;

/** Hebrew and Arabic write "the" or "in" as a letter of the next word, which may begin with a quote or "₪". */
const prefixed = /[\p{scx=Hebr}\p{scx=Arab}][\p{Ps}\p{Pi}\p{Sc}"'״׳-]/u;

/** Whether a mark of so many signs begins something though a letter stands before it. A single one may be a footnote's. */
export function opensInWord(before: string, length: number, after: string): boolean {
  if (eastAsian.test(before)) return /\S/.test(after);
  return length > 1 && prefixed.test(before + after);
}

/** In "2*400 mg", "=B2*C2*D2", "12*(1-0.1)", "2**10", "run_*.csv", "p < 0.001 (***)" and "0 '***' 0.001" it is no mark. */
export const plainSigns =
  /^(?:\d\*[\dA-Z(]|\d\*\*\d|[-_/]\*[-_/.]|\(\*+\)|(["'])\*+\1|‘\*+’|“\*+”)$/;

/** An escaped sign, or a run of one sign that opens or closes something. */
const signs = /\\.|`+|\*+|~~|!?\[/gs;

/**
 * The last words of a streaming text as they will look once their marks are closed, so that no bare
 * signs flash up. Half an address is no link yet: its label stands as plain text.
 */
export function closeOpenMarks(words: string): string {
  if (tableHead.test(words)) return "";
  const open: string[] = [];
  let text = words.replace(unfinishedBreak, "");
  let closingTicks = "";

  signs.lastIndex = 0;
  for (let sign = signs.exec(text); sign; sign = signs.exec(text)) {
    const { 0: run, index } = sign;
    const rest = text.slice(index + run.length);
    if (run.startsWith("\\")) continue;
    if (run.startsWith("`")) {
      const end = new RegExp(`(?<!\`)${run}(?!\`)`).exec(rest);
      if (end) {
        signs.lastIndex += end.index + run.length;
        continue;
      }
      const code = rest.replace(/`+$/, "");
      text = text.slice(0, index) + (code && run + code);
      closingTicks = code && run;
      break;
    }
    if (run.endsWith("[")) {
      unfinishedLink.lastIndex = index;
      const link = unfinishedLink.exec(text);
      namedLink.lastIndex = index;
      if (namedLink.test(text)) signs.lastIndex = namedLink.lastIndex;
      if (!link) continue;
      text = text.slice(0, index) + (link[1] ? "" : link[2]);
      signs.lastIndex = index;
      continue;
    }
    const before = text[index - 1] ?? " ";
    if (plainSigns.test(before + run + rest.charAt(0))) continue;
    const marks = run === "~~" ? [run] : [...run];
    if (/\S/.test(before) && open.at(-1) === marks[0]) {
      for (const mark of marks) if (open.at(-1) === mark) open.pop();
    } else if (!rest) {
      text = text.slice(0, index);
    } else if (
      /^\S/.test(rest) &&
      (opensInWord(before, run.length, rest.charAt(0)) || !/[\p{L}\p{N}]/u.test(before))
    ) {
      open.push(...marks);
    }
  }
  text += closingTicks;
  // A closing sign counts only right behind a word.
  return open.length > 0 ? text.trimEnd() + open.reverse().join("") : text;
}
