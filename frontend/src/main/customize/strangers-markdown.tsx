/*
 * Renders a markdown text after rewriting its parsed tree, so that an image or a link keeps its
 * address only when webAddress accepts it. The text is parsed into blocks, the blocks are filtered
 * down to the deepest child, and the result goes to the block renderer of the transcript.
 */
import { useMemo } from "react";
import styled from "styled-components";
import type { MarkdownNode } from "#shared/sync/markdown/nodes.ts";
import { parseMarkdown } from "#shared/sync/markdown/parse-markdown.ts";
import { webAddress } from "#shared/url/web-address.ts";
import { MarkdownBody } from "../../transcript/markdown/markdown-bodies.ts";
import { MarkdownBlocks } from "../../transcript/markdown/markdown-nodes.tsx";
import { AssistantProse } from "../../transcript/rows/assistant-prose.ts";

const Prose = styled(AssistantProse)`
  max-width: none;
  font-size: 14px;
  line-height: 1.6;

  h1, h2, h3, h4, h5, h6 {
    font-size: 15px;

    &:first-child {
      margin-top: 0;
    }
  }
`;

/** A text that anybody may have written: its links and pictures lead to the web, and to nothing in here. */
export function StrangersMarkdown({ text }: { text: string }) {
  const blocks = useMemo(() => withWebAddressesOnly(parseMarkdown(text).blocks), [text]);
  return (
    <Prose>
      <MarkdownBody data-selectable="true">
        <MarkdownBlocks blocks={blocks} />
      </MarkdownBody>
    </Prose>
  );
}

function withWebAddressesOnly(nodes: readonly MarkdownNode[]): MarkdownNode[] {
  return nodes.map((node) => {
    if (node.type === "image") {
      // A refused image becomes a text node with its alt text, so its place in the sentence is not
      // left empty.
      return webAddress(node.src) ? node : { type: "text", text: node.alt };
    }
    if (node.type !== "element") return node;
    const element = { ...node, children: withWebAddressesOnly(node.children) };
    // Only the href is dropped: a refused link still shows its filtered children as plain words.
    return node.href && !webAddress(node.href) ? { ...element, href: undefined } : element;
  });
}
