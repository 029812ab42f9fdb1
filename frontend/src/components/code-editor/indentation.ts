import { indentOnInput, indentUnit } from "@codemirror/language";
import type { Extension, Text } from "@codemirror/state";

/** These break with anything but tabs, or are told so by their formatter. */
const tabbedFiles = /(^|\/)(gnu)?makefile$|\.(mk|go)$/i;

/** The first lines tell it, and a key must not go through a long text. */
const readLines = 300;

/** One step in is what it is in most lines of the file. */
export function indentation(fileName: string): Extension {
  const unit = tabbedFiles.test(fileName)
    ? indentUnit.of("\t")
    : indentUnit.compute(["doc"], ({ doc }) => stepIn(doc) ?? "  ");
  return [unit, indentOnInput()];
}

function stepIn(doc: Text): string | undefined {
  const counts = new Map<string, number>();
  let outer = "";
  for (const line of doc.iterLines(1, Math.min(doc.lines, readLines) + 1)) {
    const [blanks = ""] = /^[\t ]*/.exec(line) ?? [];
    if (blanks.length === line.length) continue;
    const step = blanks.startsWith(outer) ? blanks.slice(outer.length) : "";
    // What follows an open parenthesis or a star is aligned, by any number of blanks.
    if (/^(\t| {2,4}| {8})$/.test(step)) counts.set(step, (counts.get(step) ?? 0) + 1);
    outer = blanks;
  }
  const [most] = [...counts].sort(([, one], [, other]) => other - one);
  return most?.[0];
}
