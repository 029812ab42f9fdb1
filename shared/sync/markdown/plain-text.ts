import { findMarkdownLinks } from "../../url/markdown-links.ts";
import type { MarkdownNode } from "./nodes.ts";

/** What a user has typed is shown as typed; only its links are read. */
export function parsePlainText(text: string): MarkdownNode[] {
  const nodes: MarkdownNode[] = [];
  let position = 0;
  const addTextUpTo = (end: number) => {
    if (end > position) nodes.push({ type: "text", text: text.slice(position, end) });
  };
  for (const { label, url, start, end } of findMarkdownLinks(text)) {
    addTextUpTo(start);
    const children: MarkdownNode[] = label ? [{ type: "text", text: label }] : [];
    nodes.push({ type: "element", tag: "a", href: url, children });
    position = end;
  }
  addTextUpTo(text.length);
  return nodes;
}
