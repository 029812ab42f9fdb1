import type { Node } from "@tiptap/pm/model";
import type { BlockSource } from "./read-markdown.ts";

/** Where a block stands in the text of the outermost one around it, behind the blanks of the lists that it is in. */
interface Place {
  source: BlockSource;
  from: number;
  to: number;
  column: number;
}

const places = new WeakMap<Node, Place>();

export function notePlace(node: Node, place: Place) {
  places.set(node, place);
}

/**
 * What a block was read from, for as long as nobody has changed it; of an item, all behind its sign. Null for what
 * `known` has as well.
 */
export function formOf(node: Node, known: BlockSource | null): string | null {
  const place = places.get(node);
  if (!place || place.source === known) return null;
  const lines = place.source.text.split(/\r\n?|\n/).slice(place.from, place.to);
  return lines
    .map((line, index) => withoutColumns(line, place.column, index === 0))
    .join("\n")
    .replace(/[ \t\n]+$/, "");
}

/** Only the first line has more than blanks there: the signs of the items that it begins. */
function withoutColumns(line: string, count: number, isFirst: boolean): string {
  let column = 0;
  let index = 0;
  while (column < count && index < line.length && (isFirst || /[ \t]/.test(line[index] ?? ""))) {
    column += line[index] === "\t" ? 4 - (column % 4) : 1;
    index++;
  }
  return " ".repeat(Math.max(0, column - count)) + line.slice(index);
}

/** What stands in an item or a quote can't begin with blanks. */
export function unindented(text: string): string {
  const [, first = ""] = /^\n*( *)/.exec(text) ?? [];
  return text.replace(new RegExp(`^ {0,${first.length}}`, "gm"), "").trim();
}
