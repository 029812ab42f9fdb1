import type { Node } from "@tiptap/pm/model";
import { isBareLink, markersOf } from "./write-markdown.ts";
import { unindented } from "./written-form.ts";

/** What of a node's attributes a reader sees. */
const meant = ["level", "language", "align", "checked", "isStarted", "src", "alt", "title", "url"];

// Characters that no text has, so that none can be taken for them.
const [open, close, further, lineBreak] = ["\u0001", "\u0002", "\u0003", "\u0004"];
const blanksAround = new RegExp(`[ \\t\\n]*${lineBreak}[ \\t\\n]*`, "g");
const emptyEnds = new RegExp(`^[ \\t\\n${lineBreak}]+|[ \\t\\n${lineBreak}]+$`, "g");
/** In a cell, markdown leaves out all blanks at both ends, also those that don't break. */
const emptyCellEnds = new RegExp(`^[\\s${lineBreak}]+|[\\s${lineBreak}]+$`, "g");

/**
 * A text that is the same for two nodes that say the same, however they were written. Marks on blanks, and
 * blanks at the ends of a line, say nothing.
 */
export function meaningOf(node: Node, isInHead = false, isInCell = false): string {
  const { spec } = node.type;
  // The first row of a table is its head, whatever its cells are called.
  const isCell = spec.tableRole?.endsWith("cell");
  const name = isCell ? "tableCell" : node.type.name;
  if (name === "hardBreak") return lineBreak;
  if (node.isText) {
    const marks = node.marks
      .filter((mark) => mark.type.name !== "link" || !isBareLink(mark, node.textContent))
      .map(({ type, attrs }) => `${open}${type.name} ${attrs.href ?? ""}${close}`)
      .sort()
      .join("");
    return node.textContent.replace(/\S+/g, (word) => marks + word).replaceAll("\n", lineBreak);
  }
  // The head of a table aligns the cells below it.
  const own = isCell && !isInHead ? [] : meant.map((attr) => node.attrs[attr] || "");
  const attrs = own.some(Boolean) ? own.join("|") : "";
  const enclosed = (content: string) => `${open}${name} ${attrs}:${content}${close}`;
  if (name === "sourceBlock") return enclosed(unindented(node.textContent));
  if (spec.code) return enclosed(node.textContent);
  if (!node.isTextblock) {
    const markers = name.endsWith("List") ? markersOf(node, false) : [];
    // Two lists that follow each other are one in markdown.
    const parts = node.children.map((child, index) => {
      const [number = ""] = /\d+/.exec(markers[index] ?? "") ?? [];
      const said = number + meaningOf(child, isInHead || (name === "table" && index === 0), isCell);
      const isMore =
        child.type.name.endsWith("List") && child.type === node.maybeChild(index - 1)?.type;
      return isMore ? further + said.slice(said.indexOf(":") + 1) : said;
    });
    return enclosed(parts.join("").replaceAll(close + further, ""));
  }
  const words = node.children
    .map((child) => meaningOf(child))
    .join("")
    .replace(blanksAround, lineBreak)
    .replace(isInCell ? emptyCellEnds : emptyEnds, "");
  // An empty line between others is none in markdown.
  return words || attrs ? enclosed(words) : "";
}
