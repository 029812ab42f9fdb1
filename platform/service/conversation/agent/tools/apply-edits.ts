import type { FileEditInfo } from "#shared/types/chat.ts";
import { Refusal } from "../../../refusal.ts";

interface Edit {
  find: string;
  replace: string;
}

type Hunks = Exclude<FileEditInfo["hunks"], string | undefined>;

/** Replaces pieces of a text, one after another, all or none. Lines end as they do in the text, however a model ends them. */
export function applyEdits(text: string, edits: readonly Edit[]): { text: string; hunks: Hunks } {
  const hunks: Hunks = [];
  for (const { find, replace } of edits) {
    const pattern = patternOf(find);
    const found = pattern.exec(text);
    const quoted = find.length > 80 ? `${find.slice(0, 80)}…` : find;
    if (!found) {
      const note = noteOnBlanks(pattern, text);
      throw new Refusal(422, `This does not stand in the file: "${quoted}"${note}`);
    }
    const { index } = found;
    pattern.lastIndex = index + 1;
    if (pattern.test(text)) {
      throw new Refusal(422, `This stands in the file more than once: "${quoted}"`);
    }
    const [lineEnd = "\n"] = /\r?\n/.exec(text.slice(index) + text) ?? [];
    const inserted = replace.replace(/\r?\n/g, lineEnd);
    text = text.slice(0, index) + inserted + text.slice(index + found[0].length);
    hunks.push({ removedText: find, insertText: replace });
  }
  return { text, hunks };
}

function patternOf(text: string): RegExp {
  const escaped = text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  // Else one that begins with a new line would be found twice, before its "\r" and behind it.
  return new RegExp(escaped.replace(/\r?\n/g, "(?<!\\r)\\r?\\n"), "g");
}

/** French has blanks before "?" and ":" that don't break a line. A model may take them for usual ones, and not find them. */
function noteOnBlanks({ source }: RegExp, text: string): string {
  const [found] = new RegExp(source.replaceAll(" ", "[ \\u00a0\\u202f]")).exec(text) ?? [];
  if (!found) return "";
  const escaped = JSON.stringify(found).replace(/[\u00a0\u202f]/g, (blank) =>
    blank === "\u00a0" ? "\\u00a0" : "\\u202f",
  );
  return `. It has other blanks there: ${escaped}`;
}
