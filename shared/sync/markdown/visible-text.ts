import { isMessageDeepLink } from "../../url/link-checks.ts";
import type { CodeBlockNode, MarkdownNode, TextNode } from "./nodes.ts";
import { parseMarkdown } from "./parse-markdown.ts";

export type TextLeaf = TextNode | CodeBlockNode;

const inlineTags = new Set(["a", "strong", "em", "del", "code"]);
const cellTags = new Set(["th", "td"]);

/**
 * Goes through what the reader sees, in reading order, with a line break between blocks and a blank
 * between cells. `replace` gets each text with its place in the whole; what it leaves alone stays the
 * same object. Hits of find are both counted and marked by this walk, so the two cannot differ.
 */
export function walkVisibleText(
  blocks: readonly MarkdownNode[],
  replace: (leaf: TextLeaf, start: number) => TextLeaf = (leaf) => leaf,
): { text: string; blocks: readonly MarkdownNode[] } {
  let text = "";
  /** What parts the next text from the one before. */
  let gap = "";

  const read = (leaf: TextLeaf) => {
    if (text) text += gap;
    gap = "";
    const start = text.length;
    text += leaf.text;
    return replace(leaf, start);
  };

  const part = (node: MarkdownNode) => {
    if (node.type === "code-block") gap = "\n";
    if (node.type !== "element" || inlineTags.has(node.tag)) return;
    if (cellTags.has(node.tag)) gap ||= " ";
    else gap = "\n";
  };

  const visit = (node: MarkdownNode): MarkdownNode => {
    if (node.type === "image" || node.type === "cursor") return node;
    // Its chip has a label of its own.
    if (node.type === "element" && node.href && isMessageDeepLink(node.href)) return node;
    part(node);
    let visited: MarkdownNode = node;
    if (node.type === "element") {
      const children = visitAll(node.children);
      if (children !== node.children) visited = { ...node, children };
    } else {
      visited = read(node);
    }
    part(node);
    return visited;
  };

  const visitAll = <Nodes extends readonly MarkdownNode[]>(nodes: Nodes) => {
    const visited = nodes.map(visit);
    return visited.some((node, index) => node !== nodes[index]) ? visited : nodes;
  };

  const visited = visitAll(blocks);
  return { text, blocks: visited };
}

export function visibleMarkdownText(markdown: string): string {
  return walkVisibleText(parseMarkdown(markdown).blocks).text;
}
