import type { Node } from "@tiptap/pm/model";
import { isBareLink } from "./write-markdown.ts";

/** What of a node's attributes a reader sees. */
const meant = ["level", "language", "align", "checked", "isStarted", "src", "alt", "title", "url"];

const noAttrs = meant.map(() => "").join("|");

/**
 * A text that is the same for two nodes that say the same, however they were written. Marks on blanks, and
 * blanks at the ends of a line, say nothing.
 */
export function meaningOf(node: Node): string {
  if (node.type.name === "hardBreak") return "(hardBreak)";
  if (node.isText) {
    const marks = node.marks
      .filter((mark) => mark.type.name !== "link" || !isBareLink(mark, node.textContent))
      .map(({ type, attrs }) => `<${type.name} ${attrs.href ?? ""}>`)
      .sort()
      .join("");
    return node.textContent.replace(/\S+/g, `${marks}$&`);
  }
  const attrs = meant.map((name) => node.attrs[name] || "").join("|");
  const parts = node.children.map(meaningOf);
  if (node.type.spec.code) return `(${node.type.name}${attrs}:${parts.join("")})`;
  if (!node.isTextblock) return `(${node.type.name}${attrs}:${parts.filter(Boolean).join("")})`;
  const words = parts.join("").replace(/^(\s|\(hardBreak\))+|(\s|\(hardBreak\))+$/g, "");
  // An empty line between others is none in markdown.
  return words || attrs !== noAttrs ? `(${node.type.name}${attrs}:${words})` : "";
}
