import styled, { keyframes } from "styled-components";
import { isElement, type MarkdownNode } from "#shared/sync/markdown/nodes.ts";

const blink = keyframes`
  50% { opacity: 0; }
`;

/** It takes no room, so no word wraps for it and none moves when it goes. */
const Bar = styled.span`
  margin: 0 -3.5px 0 2px;
  border-left: 1.5px solid var(--accent);
  animation: ${blink} 1s step-end infinite;

  @media (prefers-reduced-motion: reduce) {
    animation: none;
  }
`;

export function StreamingCursor() {
  return <Bar className="streaming-cursor" />;
}

/** The nodes with a cursor behind their last text; null when they have none. */
export function withCursor(nodes: readonly MarkdownNode[]): MarkdownNode[] | null {
  for (let index = nodes.length - 1; index >= 0; index--) {
    const node = nodes[index] as MarkdownNode;
    if (node.type === "code-block") return nodes.with(index, { ...node, hasCursor: true });
    // Behind a link, so that it does not pass for the only thing in its paragraph yet.
    if (node.type === "text" ? node.text.trim() : isElement(node, "a")) {
      return nodes.toSpliced(index + 1, 0, { type: "cursor" });
    }
    if (node.type !== "element") continue;
    const children = withCursor(node.children);
    if (children) return nodes.with(index, { ...node, children });
  }
  return null;
}
